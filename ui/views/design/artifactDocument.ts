// Prepares an artifact's document for its frame. The frame can't read files, so the images from the artifact's own
// folder are embedded in the text.
import type { ArtifactSummary } from '@/shared/types/artifacts';
import { isAbsolutePath, relativeToCwd } from '@/shared/utils/filePaths';
import { normalizePath, toForwardSlashes } from '@/ui/components/markdown/fileReferences';
import type { ipc } from '@/ui/foundation/ipc';

type Place = Pick<ArtifactSummary, 'path' | 'name'>;

/** Stays within one tag. The length limit keeps unfinished tags from making the search slow. */
const IMAGE_SOURCE = /(<img\b(?:[^<>"']|"[^"]*"|'[^']*'){0,1000}?\ssrc\s*=\s*)(["'])(.*?)\2/gis;
const CSS_URL = /url\(\s*(?:(["'])([^"'\n]*)\1|([^"'()\s]+))\s*\)/gi;

const OTHER_ADDRESS = /^(?:https?:\/\/|data:|javascript:|about:|#)/i;

/** Returns undefined if the reference is not to a file in the session's artifact folder. */
function resolveReference(reference: string, { path, name }: Place): string | undefined {
  const written = reference.trim();
  if (written === '' || OTHER_ADDRESS.test(written) || isAbsolutePath(written)) return undefined;
  const file = toForwardSlashes(path);
  const target = `${file.slice(0, file.lastIndexOf('/'))}/${decodeURIComponent(written.replace(/[?#].*$/s, ''))}`;
  const resolved = normalizePath(toForwardSlashes(target));
  return relativeToCwd(file.slice(0, -name.length), resolved) === null ? undefined : resolved;
}

/** Replaces the matches one after another, in the order of the text. */
async function replaceAsync(
  text: string,
  pattern: RegExp,
  replace: (match: RegExpExecArray) => Promise<string>,
): Promise<string> {
  let result = '';
  let end = 0;
  for (const match of text.matchAll(pattern)) {
    result += text.slice(end, match.index) + (await replace(match));
    end = match.index + match[0].length;
  }
  return result + text.slice(end);
}

/** The window can handle a document of this length without freezing. Further files are not embedded. */
const MAX_INLINED_LENGTH = 50_000_000;

/** Rejects if a reference is not a valid address. */
export async function inlineArtifactAssets(
  content: string,
  artifact: Place,
  readBinary: typeof ipc.readArtifactBinary,
): Promise<string> {
  const read = new Map<string, Promise<string | undefined>>();
  const readOnce = (path: string) => {
    const reading =
      read.get(path) ??
      readBinary(path).then(
        ({ data, mimeType }) => `data:${mimeType};base64,${data}`,
        () => undefined,
      );
    read.set(path, reading);
    return reading;
  };
  let room = MAX_INLINED_LENGTH;
  const dataUrl = async (reference: string) => {
    const path = resolveReference(reference, artifact);
    const url = path && room > 0 && (await readOnce(path));
    if (!url) return undefined;
    room -= url.length;
    return room > 0 ? url : undefined;
  };

  const withImages = await replaceAsync(content, IMAGE_SOURCE, async ([all, start, quote, source]) => {
    const url = await dataUrl(source!);
    return url ? `${start}${quote}${url}${quote}` : all;
  });
  return replaceAsync(withImages, CSS_URL, async ([all, quote = '', quoted, bare]) => {
    const url = await dataUrl(quoted ?? bare!);
    return url ? `url(${quote}${url}${quote})` : all;
  });
}
