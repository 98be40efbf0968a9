// Reads files as git stores them. A list of changes needs hundreds of them at the same time, and starting a git process
// for each would block everything else in this process. So one git process reads them all, and requests that arrive
// while it runs share the next one.
import { FreshRuns } from '@/main/core/sharedRuns';
import { GIT_OUTPUT_CUT_MARK } from '@/shared/types/git';
import { decodeText } from '../mimeTypes';
import { ask, isInWorkingTree, QUERY } from './askGit';
import { type GitRunOptions, runGitForBytes } from './runGit';

export class FileTexts {
  private readonly batches = new FreshRuns<string[]>();
  /** The names that the next batch of each folder will read. */
  private readonly nextNames = new Map<string, string[]>();

  constructor(private readonly optionsFor: (cwd: string) => GitRunOptions) {}

  /** `name` is an object name that git understands, such as `HEAD:./a.ts`. Returns an empty text if it isn't a file. */
  async read(cwd: string, name: string): Promise<string> {
    // Git reads one name per line, so a name with a line break needs its own call.
    if (/[\r\n]/.test(name)) return (await ask(cwd, 'cat-file', 'blob', name)) ?? '';
    if (!cwd) return '';
    const names = this.nextNames.get(cwd) ?? [];
    this.nextNames.set(cwd, names);
    const place = names.push(name) - 1;
    const texts = await this.batches.join(cwd, () => {
      this.nextNames.delete(cwd);
      return readTexts(cwd, names, this.optionsFor(cwd)).catch(() => names.map(() => ''));
    });
    return texts[place]!;
  }
}

/** Returns one text for each name. */
async function readTexts(cwd: string, names: readonly string[], options: GitRunOptions): Promise<string[]> {
  if (!(await isInWorkingTree(cwd))) return names.map(() => '');
  const texts: string[] = [];
  while (texts.length < names.length) {
    const input = names.slice(texts.length).join('\n') + '\n';
    const { bytes, isCut } = await runGitForBytes(cwd, [...QUERY, 'cat-file', '--batch'], { ...options, input });
    const read = parseObjects(bytes, isCut);
    // Git stops at an object that it can't read. Skip that one, and ask for the rest again.
    texts.push(...(read.length > 0 ? read : ['']));
  }
  return texts;
}

/**
 * For each object, git prints a line with its type and size, then its bytes and a line feed. For a missing object, it
 * prints only a line. An object that was cut off is left out, so that the caller reads it again. If that is the first
 * object, it alone exceeds the limit, and its beginning is returned.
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
