// What lies at the paths that conversations name. The main process is asked once for each that is there, however often it is
// shown.
import type { PathProbe } from '@/bridge/operations';
import { ipc } from '@/ui/foundation/ipc';

const NOTHING_THERE: PathProbe = { kind: null, mimeType: null, cwdRelative: null };

/** By folder and path. */
const probes = new Map<string, Promise<PathProbe>>();
/** By path alone, as the last probe found it. */
const kinds = new Map<string, PathProbe['kind']>();

async function ask(path: string, cwd: string | undefined, key: string): Promise<PathProbe> {
  const found = await ipc.probePath(path, cwd).catch(() => NOTHING_THERE);
  kinds.set(path, found.kind);
  // The file may come yet: the next mention or click asks anew.
  if (found.kind === null) probes.delete(key);
  return found;
}

export const pathKindProbe = {
  /** Never fails: what cannot be asked about is not there. */
  probe(path: string, cwd: string | undefined): Promise<PathProbe> {
    const key = `${cwd ?? ''}\n${path}`;
    const known = probes.get(key) ?? ask(path, cwd, key);
    probes.set(key, known);
    return known;
  },
  /** Undefined while no probe of the path has been answered. */
  peek: (path: string): PathProbe['kind'] | undefined => kinds.get(path),
};
