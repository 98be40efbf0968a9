// The bridge script for the shell's own tests: provides the channels as a global variable.
import { createPageChannels } from '../channels';

Object.defineProperty(globalThis, 'bridge', { value: createPageChannels() });
