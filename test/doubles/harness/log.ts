// Session logs in the agent's format: one JSON object per line, each with the id of the previous line, in one folder
// for each working directory.
import { randomUUID } from 'node:crypto';
import { appendFileSync, mkdirSync, readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';

export const agentDir = (home = process.env.HOME ?? process.env.USERPROFILE ?? '~') =>
  join(home, '.config', 'vexel', 'harness');

export const shortId = () => randomUUID().slice(0, 8);

function folderOf(cwd: string): string {
  const flat = cwd.replace(/^[/\\]/, '').replace(/[/\\:]/g, '-');
  return join(agentDir(), 'sessions', `--${flat}--`);
}

export interface LogLine {
  type: string;
  id: string;
  timestamp: string;
  [field: string]: unknown;
}

export function readLines(path: string): LogLine[] {
  return readFileSync(path, 'utf8')
    .split('\n')
    .flatMap((line): LogLine[] => {
      try {
        return [JSON.parse(line) as LogLine];
      } catch {
        return [];
      }
    });
}

export class SessionLog {
  #last: string | undefined;
  #started = false;
  readonly path: string;

  constructor(
    private readonly sessionId: string,
    private readonly cwd: string,
    existing?: { path: string; last?: string },
  ) {
    this.path =
      existing?.path ?? join(folderOf(cwd), `${new Date().toISOString().replace(/[:.]/g, '-')}_${sessionId}.jsonl`);
    this.#last = existing?.last;
    this.#started = existing !== undefined;
  }

  /** Finds the log that an earlier process wrote for this session, and its lines. */
  static find(sessionId: string, cwd: string): { log: SessionLog; lines: LogLine[] } | undefined {
    let names: string[];
    try {
      names = readdirSync(folderOf(cwd));
    } catch {
      return undefined;
    }
    const name = names.find((entry) => entry === `${sessionId}.jsonl` || entry.endsWith(`_${sessionId}.jsonl`));
    if (!name) return undefined;
    const path = join(folderOf(cwd), name);
    const lines = readLines(path);
    const last = lines.at(-1)?.id;
    return { log: new SessionLog(sessionId, cwd, { path, ...(last && { last }) }), lines };
  }

  /** The file is created with the first line, so that empty sessions have none. */
  append(type: string, fields: Record<string, unknown>, id = shortId()): string {
    if (!this.#started) {
      this.#started = true;
      mkdirSync(folderOf(this.cwd), { recursive: true });
      this.#write({ type: 'session', id: this.sessionId, timestamp: new Date().toISOString(), cwd: this.cwd });
    }
    this.#write({
      type,
      id,
      ...(this.#last && { parentId: this.#last }),
      timestamp: new Date().toISOString(),
      ...fields,
    });
    this.#last = id;
    return id;
  }

  custom(customType: string, data: unknown): void {
    this.append('custom', { customType, data });
  }

  #write(line: Record<string, unknown>): void {
    appendFileSync(this.path, `${JSON.stringify(line)}\n`);
  }
}
