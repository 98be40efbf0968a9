// The bridge script. It runs in the page before the page's own code and defines the global object `vexel`.
import { createPageChannels } from '@/shell/page/channels';
import { createVexelApi } from './api';

Object.defineProperty(globalThis, 'vexel', { value: createVexelApi(createPageChannels()), enumerable: true });
