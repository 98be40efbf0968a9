// Gives a test the scripted agent as a program, bundled from the sources as they are now.
import { bundleDouble } from '../bundle';

/** The path of an executable to give as VEXEL_CLI_PATH. */
export const harnessExecutable = (): Promise<string> => bundleDouble('harness');
