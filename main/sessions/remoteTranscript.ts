// Reads the agent's log of a session in a remote workspace, by running a command there.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { periodicYield } from '@/main/core/periodicYield';
import { encodeCwdDir } from './harnessLog';
import { type ParsedSession, SessionLogParser } from './parseSessionLog';

const log = createLogger('remoteWorkspaces.transcript');

export const REMOTE_TRANSCRIPT_MAX_BYTES = 128 * 1024 * 1024;
/** Enough for the largest log at 1 Mbit/s. A lost connection is detected much earlier. */
const READ_TIMEOUT_MS = 20 * 60_000;

/** Limits logged output, because a workspace may print anything. */
const MAX_LOGGED_CHARS = 1000;

/** Runs a command in a workspace. There is no exit code if a signal ended the command. */
export interface RemoteExec {
  exec(
    workspaceId: string,
    command: readonly string[],
    options: { maxOutputBytes: number; timeoutMs: number },
  ): Promise<{ exitCode?: number; stdout: string; stderr: string }>;
}

/**
 * Prints the log of session $2 from the folder $1. The script changes into that folder first, so that error messages
 * don't contain its name: they are logged, and the name contains the path of the user's project.
 */
const readSessionScript = `
cd "$HOME/.config/vexel/harness/sessions/$1" 2>/dev/null || exit 1
for file in ./*.jsonl; do
  [ -f "$file" ] || continue
  case "\${file##*/}" in
    "$2.jsonl" | *"_$2.jsonl") exec cat "$file" ;;
  esac
done
exit 1`;

/** Returns null if there is no log or it can't be read. This may take as long as any command in the workspace. */
export const makeRemoteSessionTranscriptReader = (shell: RemoteExec, workspaceId: string) => ({
  async read(cwd: string, acpSessionId: string): Promise<ParsedSession | null> {
    const failed = (why: object) => {
      log.warn({ workspaceId, acpSessionId, ...why }, 'read remote transcript failed');
      return null;
    };
    try {
      const command = ['sh', '-c', readSessionScript, 'sh', encodeCwdDir(cwd), acpSessionId];
      const limits = { maxOutputBytes: REMOTE_TRANSCRIPT_MAX_BYTES, timeoutMs: READ_TIMEOUT_MS };
      const result = await shell.exec(workspaceId, command, limits);
      const { exitCode = null, stdout, stderr } = result;
      if (exitCode !== 0) return failed({ exitCode, stderr: stderr.slice(0, MAX_LOGGED_CHARS) });
      return await parse(stdout.split('\n'));
    } catch (error) {
      return failed({ error: loggedMessage(error) });
    }
  },
});

async function parse(lines: readonly string[]): Promise<ParsedSession> {
  const parser = new SessionLogParser();
  const yieldIfDue = periodicYield();
  for (const line of lines) {
    parser.add(line);
    await yieldIfDue();
  }
  return parser.finish();
}
