// A folder that never answers, like one on a network drive whose server is gone.
import { spawnSync } from 'node:child_process';
import { tmpdir } from 'node:os';

/** Mounts a file system that nobody serves, and then becomes the given command. */
const MOUNT_SCRIPT = `exec 3<>/dev/fuse
mount -i -t fuse dead "$0" -o fd=3,rootmode=40000,user_id=0,group_id=0 && exec "$@"`;

/** Put it before a command. The folder is dead for that command and its children alone, and ends with them. */
export const withDeadFolder = (folder: string): string[] => [
  ...['unshare', '--map-root-user', '--mount'],
  ...['sh', '-c', MOUNT_SCRIPT, folder],
];

/** Not every system lets a test mount something. */
export function canMount(): boolean {
  const [program = '', ...args] = withDeadFolder(tmpdir());
  return spawnSync(program, [...args, 'true']).status === 0;
}
