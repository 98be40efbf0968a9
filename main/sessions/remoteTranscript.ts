// Reads the harness's log of a session that runs in a remote workspace, through a command there.
import { loggedMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { takingTurns } from '@/main/core/takingTurns';
import { encodeCwdDir } from './harnessLog';
import { emptyParsedSession, type ParsedSession, SessionLogParser } from './parseSessionLog';

const log = createLogger('remoteWorkspaces.transcript');

export const REMOTE_TRANSCRIPT_MAX_BYTES = 128 * 1024 * 1024;

/** A workspace may print anything. */
const MAX_LOGGED_CHARS = 1000;

/** What runs a command in a workspace; a signal that ended it leaves no exit code. */
export interface RemoteExec {
  exec(
    workspaceId: string,
    command: readonly string[],
    options: { maxOutputBytes: number },
  ): Promise<{ exitCode?: number; stdout: string; stderr: string }>;
}

/**
 * Prints the log of the session $2 in the folder $1 of the logs. It goes into that folder first, so that an error does
 * not name it: the message is logged, and the folder is called like the user's project.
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

/** Answers null when there is no log there, or it cannot be had. That may take as long as a command there may run. */
export const makeRemoteSessionTranscriptReader = (shell: RemoteExec, workspaceId: string) => ({
  async read(cwd: string, acpSessionId: string): Promise<ParsedSession | null> {
    const failed = (why: object) => {
      log.warn({ workspaceId, acpSessionId, ...why }, 'read remote transcript failed');
      return null;
    };
    try {
      const command = ['sh', '-c', readSessionScript, 'sh', encodeCwdDir(cwd), acpSessionId];
      const result = await shell.exec(workspaceId, command, { maxOutputBytes: REMOTE_TRANSCRIPT_MAX_BYTES });
      const { exitCode = null, stdout, stderr } = result;
      if (exitCode !== 0) return failed({ exitCode, stderr: stderr.slice(0, MAX_LOGGED_CHARS) });
      const lines = stdout.split('\n');
      return (
        (await parseLines(lines, new SessionLogParser())) ??
        (await parseLines(lines, new SessionLogParser(true))) ??
        emptyParsedSession()
      );
    } catch (error) {
      return failed({ error: loggedMessage(error) });
    }
  },
});

async function parseLines(lines: readonly string[], parser: SessionLogParser): Promise<ParsedSession | undefined> {
  const takeTurns = takingTurns();
  for (const line of lines) {
    if (!parser.add(line)) return undefined;
    await takeTurns();
  }
  return parser.finish();
}
