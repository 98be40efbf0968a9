// A folder that never responds, like one on a network drive whose server is gone.
import { spawnSync } from 'node:child_process';
import { tmpdir } from 'node:os';

/** Mounts a file system that no process serves, and then runs the given command in place of the shell. */
const MOUNT_SCRIPT = `exec 3<>/dev/fuse
mount -i -t fuse dead "$0" -o fd=3,rootmode=40000,user_id=0,group_id=0 && exec "$@"`;

/** Prefix for a command. Only the command and its child processes see the dead folder, which disappears with them. */
export const withDeadFolder = (folder: string): string[] => [
  ...['unshare', '--map-root-user', '--mount'],
  ...['sh', '-c', MOUNT_SCRIPT, folder],
];

/**
 * Some systems don't allow a test to mount anything. The shell runs no command here, because it would search the PATH
 * for it. If the project is below the temporary folder, its `node_modules/.bin` is in the PATH and never responds.
 */
export function canMount(): boolean {
  const [program = '', ...args] = withDeadFolder(tmpdir());
  return spawnSync(program, args).status === 0;
}
