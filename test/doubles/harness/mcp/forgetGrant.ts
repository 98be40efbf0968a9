// The command `mcp forget-grant <id> --json`: deletes the sign-in to an MCP server, or reports why it can't.
import { passGate } from '../gate';
import { readScript } from '../script';
import { dropGrant } from './grants';

/** Returns the exit status. */
export async function forgetGrant(id: string): Promise<number> {
  const { gate, reason, error } = readScript().forgetGrant ?? {};
  if (gate) await passGate(gate);
  const isUnsafe = /[\\/]|\.\./.test(id);
  const failure = isUnsafe
    ? { reason: 'invalid-input', error: `Not a server's id: ${id}` }
    : reason && { reason, error };
  if (!failure) dropGrant(id);
  console.log(JSON.stringify(failure || { forgotten: true }));
  return failure ? 1 : 0;
}
