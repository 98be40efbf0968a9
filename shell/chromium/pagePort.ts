// Connects the document in the window with the main process: receives the document's messages, and delivers those of
// the main process to it.
import { BINDING, INBOX, OWN_CHANNEL, unpack, type MessageToMain } from '../wire';
import type { Params, Session } from './connection';
import type { PageStream } from './pageStream';

/** Removes the page's inbox from its global object and returns it. */
const TAKE_INBOX = `(() => {
  const key = Symbol.for(${JSON.stringify(INBOX)});
  const inbox = globalThis[key];
  delete globalThis[key];
  return inbox;
})()`;

interface ScriptContext {
  id: number;
  /** Unlike `id`, this is never used again by the next page's process. */
  uniqueId: string;
  origin: string;
  auxData: { frameId: string; isDefault: boolean };
}

export interface PageMessage {
  channel: string;
  payload: unknown;
  isRequest: boolean;
  /** The origin of the document that sent the message. */
  origin: string;
}

export class PagePort {
  private session?: Session;
  private mainFrame = '';
  private readonly contexts = new Map<number, ScriptContext>();
  private inbox = '';

  constructor(
    /** The messages from the main process to the document. */
    public stream: PageStream,
    /** Returns the reply to a request. */
    private readonly onMessage: (message: PageMessage) => unknown,
    private readonly onOpened: () => void,
  ) {}

  connect(session: Session, mainFrame: string): void {
    this.session = session;
    this.mainFrame = mainFrame;
    session.on('Runtime.executionContextsCleared', () => this.contexts.clear());
    session.on('Runtime.executionContextCreated', ({ context }) => {
      const created = context as ScriptContext;
      this.contexts.set(created.id, created);
    });
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId }) => {
      if (name === BINDING) this.receive(String(payload), Number(executionContextId));
    });
  }

  /** Called when the window shows another document. */
  begin(stream: PageStream): void {
    this.stream.close();
    this.stream = stream;
    this.inbox = '';
  }

  /** Returns the path of a file that the user has given to the page. */
  async pathOf(fileId: number): Promise<string> {
    const session = this.session!;
    const { result } = await callOn(session, this.inbox, 'function (id) { return this.file(id); }', fileId, false);
    const { objectId } = result as { objectId?: string };
    if (!objectId) return '';
    const { path } = await session.send('DOM.getFileInfo', { objectId });
    session.tell('Runtime.releaseObject', { objectId });
    return String(path);
  }

  private receive(text: string, contextId: number): void {
    const context = this.contexts.get(contextId);
    // Ignore messages from frames inside the page.
    if (context?.auxData.frameId !== this.mainFrame || !context.auxData.isDefault) return;
    const { channel, ask, value, tagged, bytes = [] } = JSON.parse(text) as MessageToMain;
    if (channel === `${OWN_CHANNEL}hello`) {
      void this.open(this.stream, context.uniqueId);
      return;
    }
    const parts = bytes.map((part) => new Uint8Array(Buffer.from(part, 'base64')));
    const payload = unpack(value, tagged, parts);
    const message = { channel, payload, isRequest: ask !== undefined, origin: context.origin };
    if (ask === undefined) void this.onMessage(message);
    else void this.reply(this.stream, ask, message);
  }

  private async reply(stream: PageStream, ask: number, message: PageMessage): Promise<void> {
    try {
      stream.reply(ask, await this.onMessage(message));
    } catch (error) {
      stream.refuse(ask, error instanceof Error ? error.message : String(error));
    }
  }

  private async open(stream: PageStream, uniqueContextId: string): Promise<void> {
    const session = this.session!;
    try {
      const { result } = await session.send('Runtime.evaluate', { expression: TAKE_INBOX, uniqueContextId });
      const { objectId } = result as { objectId?: string };
      if (!objectId || stream !== this.stream) return;
      this.inbox = objectId;
      stream.open((batch) => callOn(session, objectId, 'function (batch) { return this.take(batch); }', batch, true));
      this.onOpened();
    } catch {
      // The document was unloaded in the meantime.
    }
  }
}

function callOn(session: Session, objectId: string, code: string, value: unknown, byValue: boolean): Promise<Params> {
  return session.send('Runtime.callFunctionOn', {
    objectId,
    functionDeclaration: code,
    arguments: [{ value }],
    returnByValue: byValue,
    awaitPromise: true,
  });
}
