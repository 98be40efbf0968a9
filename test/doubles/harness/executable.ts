// Bundles the scripted agent from its current sources, so that tests can run it.
import { bundleDouble } from '../bundle';

/** Returns the path of an executable for VEXEL_CLI_PATH. */
export const harnessExecutable = (): Promise<string> => bundleDouble('harness');
