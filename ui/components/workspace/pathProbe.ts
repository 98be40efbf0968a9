// Finds out what exists at the paths that conversations mention. The main process checks each existing path only once,
// however often it is shown.
import type { PathProbe } from '@/bridge/operations';
import { ipc } from '@/ui/foundation/ipc';

const NOTHING_THERE: PathProbe = { kind: null, mimeType: null, cwdRelative: null };

/** By folder and path. */
const probes = new Map<string, Promise<PathProbe>>();
/** The result of the last probe, by path alone. */
const kinds = new Map<string, PathProbe['kind']>();

async function ask(path: string, cwd: string | undefined, key: string): Promise<PathProbe> {
  const found = await ipc.probePath(path, cwd).catch(() => NOTHING_THERE);
  kinds.set(path, found.kind);
  // The file may still be created, so the next mention or click asks again.
  if (found.kind === null) probes.delete(key);
  return found;
}

export const pathKindProbe = {
  /** Never rejects: if the request fails, the path counts as missing. */
  probe(path: string, cwd: string | undefined): Promise<PathProbe> {
    const key = `${cwd ?? ''}\n${path}`;
    const known = probes.get(key) ?? ask(path, cwd, key);
    probes.set(key, known);
    return known;
  },
  /** Undefined until the path has been probed. */
  peek: (path: string): PathProbe['kind'] | undefined => kinds.get(path),
};
