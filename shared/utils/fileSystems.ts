// After a power failure, a file's content depends on its file system.
const EXT4 = 0xef53;
const BTRFS = 0x9123683e;

/**
 * When a file replaces another one, ext4 and btrfs write its content first. On other file systems, such as XFS, it
 * could be empty after a power failure unless it was flushed. Flushing can take seconds while the disk is busy.
 */
export const needsFlush = (fileSystemType: number | undefined): boolean =>
  fileSystemType !== EXT4 && fileSystemType !== BTRFS;
