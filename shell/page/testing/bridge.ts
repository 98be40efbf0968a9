// The bridge script of the shell's own tests: the bare channels under a global name.
import { createPageChannels } from '../channels';

Object.defineProperty(globalThis, 'bridge', { value: createPageChannels() });
