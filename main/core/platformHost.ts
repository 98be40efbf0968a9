// What the services of the main process need from the desktop: files, dialogs, opening files and links, notices to the
// user, small stored values and paths. The services never use the shell directly.
import fs from 'node:fs/promises';
import type { Emit, MainEvent } from '@/bridge/events';
import { IS_PACKAGED } from '@/shared/constants/build';
import type { PathTable } from '@/shared/constants/paths';
import type { Dialogs, KeyValueStore, SystemOpener } from '@/shell/contract';
import { folderExists } from './responsiveFolder';
import { readRegularFile, withRegularFile } from './openFile';
import { openLink } from './openLink';
import { desktopPaths } from './paths';

const { O_CREAT, O_TRUNC, O_WRONLY } = fs.constants;

export interface PlatformStore {
  get(key: string): unknown;
  /** Resolves when the value is stored. */
  set(key: string, value: unknown): Promise<void>;
}

export interface RuntimeFacts {
  isPackaged: boolean;
  /** The folder of the files that are installed with the program. */
  resourcesPath: string;
}

export interface FileFacts {
  type: 'dir' | 'file' | 'other';
  size: number;
}

export interface PlatformHostParts {
  store: PlatformStore;
  emit: Emit;
  shell: SystemOpener;
  dialog: Pick<Dialogs, 'showOpenDialog'>;
  runtime?: RuntimeFacts;
  paths?: PathTable;
}

export class PlatformHost {
  readonly paths: PathTable;
  readonly runtime: RuntimeFacts;

  constructor(private readonly parts: PlatformHostParts) {
    this.paths = parts.paths ?? desktopPaths;
    this.runtime = parts.runtime ?? { isPackaged: false, resourcesPath: '' };
  }

  readonly fs = {
    /** If `length` is given, reads at most that many bytes from the start. */
    readFile: (file: string, length?: number): Promise<Uint8Array> => readRegularFile(file, length),
    writeFile: (file: string, bytes: Uint8Array): Promise<void> =>
      withRegularFile(file, O_WRONLY | O_CREAT | O_TRUNC, (handle) => handle.writeFile(bytes)),
    stat: async (file: string): Promise<FileFacts> => {
      const stats = await fs.stat(file);
      return { type: stats.isDirectory() ? 'dir' : stats.isFile() ? 'file' : 'other', size: stats.size };
    },
    exists: (file: string): Promise<boolean> =>
      fs.stat(file).then(
        () => true,
        () => false,
      ),
  };

  /** Shows a short message to the user. */
  readonly notify = {
    info: (message: string): void => this.emit({ type: 'notify', level: 'info', message }),
    warn: (message: string): void => this.emit({ type: 'notify', level: 'warn', message }),
    error: (message: string): void => this.emit({ type: 'notify', level: 'error', message }),
  };

  readonly editor = {
    /** Opens the file with its default application. */
    openFile: (file: string): Promise<void> => this.parts.shell.openPath(file),
    openExternal: (url: string): Promise<void> => openLink(this.parts.shell, url),
    showItemInFolder: (file: string): Promise<void> => this.parts.shell.revealItem(file),
    pickDirectory: async (): Promise<string | null> =>
      (await this.parts.dialog.showOpenDialog({ directories: true }))[0] ?? null,
    pickSkillPaths: (): Promise<string[]> =>
      this.parts.dialog.showOpenDialog({
        files: true,
        directories: true,
        multiple: true,
        filters: [{ name: 'Markdown', extensions: ['md'] }],
      }),
    pickFiles: async (defaultPath?: string): Promise<string[]> => {
      const start = defaultPath && (await folderExists(defaultPath)) ? { defaultPath } : {};
      return this.parts.dialog.showOpenDialog({ files: true, multiple: true, ...start });
    },
  };

  readonly state = {
    get: (key: string): unknown => this.parts.store.get(key),
    set: (key: string, value: unknown): Promise<void> => this.parts.store.set(key, value),
  };

  emit(event: MainEvent): void {
    this.parts.emit(event);
  }
}

export function makePlatformStore(store: KeyValueStore): PlatformStore {
  return {
    get: (key) => store.get(key),
    set: async (key, value) => {
      await store.set(key, value);
    },
  };
}

/** Creates the only host of the running application. Tests create others with the constructor. */
export function makePlatformHost(
  store: PlatformStore,
  emit: Emit,
  desktop: { system: SystemOpener; dialogs: Pick<Dialogs, 'showOpenDialog'> },
  resourcesPath = '',
): PlatformHost {
  return new PlatformHost({
    store,
    emit,
    shell: desktop.system,
    dialog: desktop.dialogs,
    runtime: { isPackaged: IS_PACKAGED, resourcesPath },
  });
}
