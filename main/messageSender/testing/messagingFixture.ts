// Runs the complete path of a message in the main process: stored sessions, the agent's client, and the scripted agent
// as a child process. Only the page is missing; the fixture collects its events.
import { existsSync, readFileSync } from 'node:fs';
import fs from 'node:fs/promises';
import path from 'node:path';
import { afterEach, beforeAll, beforeEach, expect, vi } from 'vitest';
import type { MainEvent, MainEventOf, MainEventType } from '@/bridge/events';
import { AttachmentBlobStore } from '@/main/core/attachmentBlobStore';
import { SessionCallbackDispatcher } from '@/main/orchestration/sessionCallbacks';
import { SessionManager } from '@/main/orchestration/sessionManager';
import {
  LocalSessionCreator,
  type RemoteSessions,
  SessionStartDecisionResolver,
  SessionStartWorkflow,
} from '@/main/orchestration/sessionStart';
import { createSessionStatusPolicy } from '@/main/orchestration/sessionStatusPolicy';
import { PageMessenger } from '@/main/orchestration/pageMessenger';
import { AcpHandler } from '@/main/sessionProvider/handler/acpHandler';
import { SessionRegistry } from '@/main/sessionProvider/handler/sessionRegistry';
import { TerminalManager } from '@/main/sessionProvider/handler/terminalManager';
import type { SessionCallbacks } from '@/main/sessionProvider/types';
import { ProjectStore } from '@/main/sessions/projectStore';
import { SessionStore } from '@/main/sessions/sessionStore';
import { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import { cloneDefaultConfig } from '@/shared/types/config';
import type { MessageInput, SendContext } from '@/shared/types/message';
import type { Session } from '@/shared/types/session';
import { harnessExecutable } from '@/test/doubles/harness/executable';
import type { Script } from '@/test/doubles/harness/script';
import type { Step } from '@/test/doubles/harness/steps';
import { readJsonLines } from '@/test/support/jsonLines';
import { useTempDir } from '@/test/support/tempDir';
import type { MessageSender } from '../messageSender';
import { createMessagingServices } from '../messagingServices';

/** A prompt whose turn begins with a text and continues with `rest` when the gate opens. */
export const heldTurn = (gate: { file: string }, ...rest: Step[]) =>
  `/script ${JSON.stringify([{ say: 'Going on. ' }, { gate: gate.file }, ...rest])}`;

/** Call this once in a test file. Each test begins with new services and one empty session. */
export function useMessagingFixture(): MessagingFixture {
  const fixture = new MessagingFixture(useTempDir());
  let executable: string;
  beforeAll(async () => {
    executable = await harnessExecutable();
  });
  beforeEach(() => fixture.begin(executable));
  afterEach(async () => {
    await fixture.handler.dispose();
    await fixture.store.whenWritten();
  });
  return fixture;
}

class MessagingFixture {
  events: MainEvent[] = [];
  onEvent?: (event: MainEvent) => void;
  store!: SessionStore;
  sessions!: SessionManager;
  handler!: AcpHandler;
  sender!: MessageSender;
  acpCallbacks!: SessionCallbacks;
  session!: Session;
  readonly remote = {
    start: { create: vi.fn<RemoteSessions['start']['create']>() },
    attach: { attach: vi.fn<RemoteSessions['attach']['attach']>() },
  };
  private executable = '';
  private config = cloneDefaultConfig();

  constructor(readonly home: () => string) {}

  async begin(executable: string): Promise<void> {
    this.executable = executable;
    this.events = [];
    this.onEvent = undefined;
    this.config = cloneDefaultConfig();
    this.script({});
    this.startServices();
    this.session = (await this.sessions.newSession('code', { isWorktree: false }))!;
    await this.store.update(this.session.id, { cwd: this.home() });
  }

  startServices(): void {
    const { home, remote } = this;
    const emit = (event: MainEvent) => {
      this.events.push(event);
      this.onEvent?.(event);
    };
    const store = new SessionStore(path.join(home(), 'sessions'), new ProjectStore(path.join(home(), 'projects.json')));
    const sessions = new SessionManager(
      store,
      { get: () => undefined, set: async () => {} },
      new UnsentPrompts(path.join(home(), 'unsent.json')),
    );
    const registry = new SessionRegistry();
    const pageMessenger = new PageMessenger();
    pageMessenger.setEmitter(emit);
    const sessionStatusPolicy = createSessionStatusPolicy({
      updateStatus: (id, patch) => store.updateStatus(id, patch),
      clearNeedsInput: (id) => store.clearNeedsInput(id),
    });
    const sessionCallbackDispatcher = new SessionCallbackDispatcher({
      registry,
      pageMessenger,
      sessionStore: store,
      sessionStatusPolicy,
    });
    const host = {
      runtime: { isPackaged: false },
      paths: { tavrinSkillsDir: () => path.join(home(), 'skills') },
      fs: {
        readFile: (file: string) => fs.readFile(file),
        writeFile: (file: string, bytes: Uint8Array) => fs.writeFile(file, bytes),
        exists: async (file: string) => existsSync(file),
      },
      editor: { openFile: async () => {} },
      emit,
    };
    this.store = store;
    this.sessions = sessions;
    this.handler = new AcpHandler({ getConfig: () => this.config }, new TerminalManager(), host, {
      registry,
      sessionStore: store,
      createSessionStart: (deps) =>
        new SessionStartWorkflow(
          new LocalSessionCreator({ registry, ...deps }),
          new SessionStartDecisionResolver({ sessionStore: store, ...deps }),
          remote,
        ),
    });
    this.acpCallbacks = sessionCallbackDispatcher.createSessionCallbacks();
    this.sender = createMessagingServices({
      sessionStore: store,
      sessionManager: sessions,
      pageMessenger,
      acpHandler: this.handler,
      sessionStatusPolicy,
      sessionCallbackDispatcher,
      attachmentBlobStore: new AttachmentBlobStore(path.join(home(), 'attachments')),
      host,
      acpCallbacks: this.acpCallbacks,
    });
  }

  // ---- Arrow functions, so that test files can destructure them

  /** Sets what the agent does from its next start on. */
  readonly script = (rest: Script): void => {
    this.config.vexel = {
      executablePath: this.executable,
      env: {
        HOME: this.home(),
        VEXEL_SCRIPT: JSON.stringify({ delayMs: 0, ...rest }),
        VEXEL_SCRIPT_RECORD: path.join(this.home(), 'record'),
      },
    };
  };

  readonly send = (text: string, rest: Partial<MessageInput & SendContext> = {}) => {
    const { id, attachments, echoUserMessage, ...context } = rest;
    return this.sender.send(
      { id, text, attachments, echoUserMessage },
      { permissionMode: 'default', modelId: '', cwd: '', scope: 'code', ...context },
      this.session.id,
    );
  };

  readonly eventsOf = <T extends MainEventType>(type: T) =>
    this.events.filter((event) => event.type === type) as unknown as MainEventOf<T>[];

  readonly when = (type: MainEventType, count = 1) =>
    expect.poll(() => this.eventsOf(type).length).toBeGreaterThanOrEqual(count);

  /** Resolves once the agent's process is running. A gate may hold it there. */
  readonly whenStarting = () => expect.poll(() => existsSync(path.join(this.home(), 'record'))).toBe(true);

  readonly spoken = () =>
    this.eventsOf('streamToken')
      .map(({ token }) => token)
      .join('');

  /** The session as it is stored on disk. */
  readonly stored = () => JSON.parse(readFileSync(this.store.filePath(this.session.id), 'utf8')) as Session;

  readonly storedTexts = () => this.stored().messages.map(({ role, content }) => `${role}: ${content}`);

  /** The requests with this method that the agent has received. */
  readonly received = (method: string) =>
    readJsonLines<{ method: string }>(path.join(this.home(), 'record')).filter((entry) => entry.method === method);
}
