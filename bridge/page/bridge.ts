// The bridge script: runs in the page before the page's own code and gives it one object, `vexel`.
import { createPageChannels } from '@/shell/page/channels';
import { createVexelApi } from './api';

Object.defineProperty(globalThis, 'vexel', { value: createVexelApi(createPageChannels()), enumerable: true });
