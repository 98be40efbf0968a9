// The labels of the text fields in the server form. An error refers to a field by its label.
import { MCP_IDLE_TIMEOUT_UNIT } from '@/shared/constants/build';

export const LABELS = {
  name: 'Name',
  command: 'Command',
  cwd: 'Working directory (optional)',
  url: 'URL',
  bearerToken: 'Bearer token',
  bearerTokenEnv: 'Bearer token environment variable name',
  redirectUri: 'Redirect URI (optional)',
  idleTimeout: `Idle timeout (${MCP_IDLE_TIMEOUT_UNIT})`,
};

const SECRET_ROWS = { env: 'Environment variable', headers: 'HTTP header' };

/** Rows are numbered from 1. */
export const argumentLabel = (row: number): string => `Argument ${row}`;
export const secretLabel = (of: keyof typeof SECRET_ROWS, row: number, part: 'name' | 'value'): string =>
  `${SECRET_ROWS[of]} ${row} ${part}`;
