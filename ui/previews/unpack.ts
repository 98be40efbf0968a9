// Unpacks the archive in which the parts of an office file are stored.
import { unzip, type UnzipFileInfo } from 'fflate';

/** A small archive can contain gigabytes of repeated text, which would block the window. */
const MAX_UNPACKED_BYTES = 256 * 1024 * 1024;

/** Returns the parts whose path matches, by their path. */
export const unpack = (bytes: Uint8Array, paths: RegExp): Promise<Record<string, Uint8Array>> =>
  new Promise((resolve, reject) => {
    let size = 0;
    const filter = ({ name, originalSize }: UnzipFileInfo) => {
      if (!paths.test(name)) return false;
      size += originalSize;
      if (size > MAX_UNPACKED_BYTES) throw new Error('The file is too large.');
      return true;
    };
    unzip(bytes, { filter }, (error, parts) => (error ? reject(error) : resolve(parts)));
  });
