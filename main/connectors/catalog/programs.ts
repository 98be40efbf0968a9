// Additional programs that some connectors start. Not every installation includes them.
import path from 'node:path';
import { resolveMcpServerPath } from '@/main/sessionProvider/process/harnessLaunch';

export const GOOGLE_SERVER = 'google-workspace-server';
export const DEFAULT_SERVER_ENTRY = 'dist/index.js';

export const slackWrapperPath = (): string => path.join(resolveMcpServerPath('slack-wrapper'), DEFAULT_SERVER_ENTRY);
export const googleServerPath = (): string => path.join(resolveMcpServerPath(GOOGLE_SERVER), DEFAULT_SERVER_ENTRY);
