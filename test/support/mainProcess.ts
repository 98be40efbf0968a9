// The whole main process without its window: the services are connected as in the application, the agent is the
// scripted one, and tests take the place of the page.
import fs from 'node:fs';
import path from 'node:path';
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import {
  channelOf,
  type IpcResult,
  type OneWayOperation,
  type OperationName,
  type OperationReply,
  type Operations,
  PAYLOADS,
} from '@/bridge/operations';
import { composeApp, type CompositionRoot } from '@/main/app/composition';
import { shutdownSteps } from '@/main/app/shutdown';
import { runStartupMaintenance } from '@/main/app/startupMaintenance';
import { markAppQuitting, resetAppQuitting } from '@/main/core/quitting';
import { registerIpcHandlers } from '@/main/ipc/registerIpcHandlers';
import type { Channels, ChannelSender, Shell } from '@/shell/contract';
import { harnessExecutable } from '@/test/doubles/harness/executable';
import type { Script } from '@/test/doubles/harness/script';

const sender = { frameUrl: 'vexel://app/index.html' } as ChannelSender;

/** Tests may replace the clock. */
const { setTimeout: later, clearTimeout: clearLater } = globalThis;

export interface MainProcess {
  root: CompositionRoot;
  /** All events for the page, in order. */
  events: MainEvent[];
  /** The addresses that the system was asked to open. */
  opened: string[];
  ask<O extends OperationName>(operation: O, ...args: Parameters<Operations[O]>): Promise<OperationReply<O>>;
  tell<O extends OneWayOperation>(operation: O, ...args: Parameters<Operations[O]>): void;
  /**
   * Resolves with the next matching event of this type, and rejects if none arrives within a minute. Events that have
   * arrived since the last call for the type count too.
   */
  next<T extends MainEventType>(type: T, fits?: (event: MainEventOf<T>) => boolean): Promise<MainEventOf<T>>;
  /** Does the same as when the user quits, except that the test's process continues. */
  stop(): Promise<void>;
}

/**
 * The home folder, the data and the agent's logs are in `dir`, so a second start with the same folder is a restart.
 * `onEvent` receives every event immediately, like a page.
 */
export async function startMainProcess(
  dir: string,
  script: Script = {},
  onEvent: (event: MainEvent) => void = () => {},
): Promise<MainProcess> {
  resetAppQuitting();
  process.env.HOME = dir;
  process.env.VEXEL_DESKTOP_CONFIG_DIR = path.join(dir, 'data');
  process.env.VEXEL_CLI_PATH = await harnessExecutable();
  process.env.VEXEL_SCRIPT = JSON.stringify({ delayMs: 0, ...script });
  process.env.VEXEL_SCRIPT_RECORD = path.join(dir, 'record');

  const events: MainEvent[] = [];
  const waiting = new Set<() => void>();
  const emit = (event: MainEvent) => {
    events.push(event);
    onEvent(event);
    for (const check of waiting) check();
  };
  const handlers = new Map<string, Parameters<Channels['handle']>[1]>();
  const channels = {
    handle: (name: string, handler: never) => void handlers.set(name, handler),
    on: (name: string, listener: never) => void handlers.set(name, listener),
  } as unknown as Channels;
  const nothing = () => Promise.resolve();
  const opened: string[] = [];
  const shell = {
    app: { getUserDataDir: () => path.join(dir, 'shell'), isSchemeHandler: async () => true },
    store: fileStore(path.join(dir, 'store.json')),
    system: { openPath: nothing, openUrl: async (url: string) => void opened.push(url), revealItem: nothing },
    notifications: { isSupported: () => false },
    dialogs: { showOpenDialog: async () => [], showErrorBox: nothing },
  } as unknown as Shell;
  const root = composeApp({ shell, emit, resourcesPath: dir });
  registerIpcHandlers({
    ...root,
    channels,
    clipboard: { writeImage: async () => true },
    appearanceTracker: { getAppearance: () => 'dark', start() {}, dispose() {} },
  });
  await runStartupMaintenance(root, shell.dialogs);
  await root.sessionManager.restoreTabState();
  // The window opens its first page.
  root.sessionSwitch.pageReplaced();

  const nextIndex = new Map<MainEventType, number>();
  return {
    root,
    events,
    opened,
    async ask(operation, ...args) {
      const payload = (PAYLOADS[operation] as (...given: unknown[]) => unknown)(...args);
      const result = (await handlers.get(channelOf(operation))!(sender, payload)) as IpcResult;
      if (!result.ok) throw Object.assign(new Error(result.error.message), { code: result.error.code });
      return result.data as never;
    },
    tell(operation, ...args) {
      const payload = (PAYLOADS[operation] as (...given: unknown[]) => unknown)(...args);
      void handlers.get(channelOf(operation))!(sender, payload);
    },
    next: (type, fits = () => true) =>
      new Promise((resolve, reject) => {
        const limit = later(() => reject(new Error(`No event "${type}" has arrived.`)), 60_000);
        const check = () => {
          const from = nextIndex.get(type) ?? 0;
          const index = events.findIndex((event, at) => at >= from && event.type === type && fits(event as never));
          if (index < 0) return;
          nextIndex.set(type, index + 1);
          waiting.delete(check);
          clearLater(limit);
          resolve(events[index] as never);
        };
        waiting.add(check);
        check();
      }),
    async stop() {
      markAppQuitting();
      for (const step of shutdownSteps(root)) await step();
    },
  };
}

function fileStore(file: string): Shell['store'] {
  const read = (): Record<string, unknown> => (fs.existsSync(file) ? JSON.parse(fs.readFileSync(file, 'utf8')) : {});
  return {
    get: (key) => read()[key],
    set: async (key, value) => fs.writeFileSync(file, JSON.stringify({ ...read(), [key]: value })),
  };
}
