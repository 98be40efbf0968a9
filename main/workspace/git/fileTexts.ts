// Reads files as git keeps them. A list of changes asks for hundreds at once, and starting a git for each would hold up
// everything else in this process. So one git reads for all who ask, and those who ask meanwhile share the next.
import { KeyedQueue } from '@/main/core/keyedWriteQueue';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { decodeText } from '../mimeTypes';
import { ask, isInWorkingTree, QUERY } from './askGit';
import { type GitRunOptions, runGitForBytes } from './runGit';

interface Batch {
  names: string[];
  texts: Promise<string[]>;
}

export class FileTexts {
  private readonly queue = new KeyedQueue();
  /** By folder: those that have not begun to read. */
  private readonly waiting = new Map<string, Batch>();

  constructor(private readonly optionsFor: (cwd: string) => GitRunOptions) {}

  /** The name is one that git knows, such as `HEAD:./a.ts`. Empty for what is no file. */
  async read(cwd: string, name: string): Promise<string> {
    // Git reads one name a line, and such a name would be two, or lose its end.
    if (/[\r\n]/.test(name)) return (await ask(cwd, 'cat-file', 'blob', name)) ?? '';
    if (!cwd) return '';
    const { names, texts } = this.waiting.get(cwd) ?? this.startBatch(cwd);
    const place = names.push(name) - 1;
    return (await texts)[place]!;
  }

  private startBatch(cwd: string): Batch {
    const names: string[] = [];
    const texts = this.queue.enqueue(cwd, () => {
      this.waiting.delete(cwd);
      return readTexts(cwd, names, this.optionsFor(cwd)).catch(() => names.map(() => ''));
    });
    const batch = { names, texts };
    this.waiting.set(cwd, batch);
    return batch;
  }
}

/** As many texts as names. */
async function readTexts(cwd: string, names: readonly string[], options: GitRunOptions): Promise<string[]> {
  if (!(await isInWorkingTree(cwd))) return names.map(() => '');
  const texts: string[] = [];
  while (texts.length < names.length) {
    const input = names.slice(texts.length).join('\n') + '\n';
    const { bytes, isCut } = await runGitForBytes(cwd, [...QUERY, 'cat-file', '--batch'], { ...options, input });
    const read = parseObjects(bytes, isCut);
    // Git gives up at an object that it cannot read. The others have not been asked for then.
    texts.push(...(read.length > 0 ? read : ['']));
  }
  return texts;
}

/**
 * Each object is a line with its type and size, its bytes and a line feed; a name without one has a line that says so.
 * One that is cut off is left out, unless it is the first: then it is too long by itself.
 */
function parseObjects(output: Buffer, isCut: boolean): string[] {
  const texts: string[] = [];
  for (let at = 0; at < output.length;) {
    const start = output.indexOf('\n', at) + 1;
    if (start === 0) break;
    const [, type, size] = /^[\da-f]+ (\w+) (\d+)\n$/.exec(output.toString('utf8', at, start)) ?? [];
    const end = start + Number(size ?? -1);
    if (end >= output.length) {
      if (isCut && texts.length === 0 && type === 'blob')
        texts.push(output.toString('utf8', start) + GIT_OUTPUT_CUT_MARK);
      break;
    }
    texts.push(type === 'blob' ? decodeText(output.subarray(start, end)) : '');
    at = end + 1;
  }
  return texts;
}
