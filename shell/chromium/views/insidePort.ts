// Receives the messages of the shell's own script inside a view's documents, including frames. The script runs in an
// isolated world that the documents can't access, so a page can't forge the messages. But their content comes from the
// page, so don't trust it.
import { INSIDE_BINDING, INSIDE_WORLD, type InsideMessage, type InsideMessages } from '../../viewWire';
import type { Session } from '../connection';

/**
 * Runs code in the document that sent the message, with the rights of a user's click. Resolves when that is done or the
 * document is gone.
 */
export type RunInside = (expression: string) => Promise<unknown>;

/** The browser itself remembers the last 1,000 messages of a page, so a few more objects make no difference. */
const MAX_KEPT_MESSAGES = 100;

type Listener<Value> = (value: Value, run: RunInside) => void;
type Listeners = { [Name in keyof InsideMessages]?: Listener<InsideMessages[Name]> };

export class InsidePort {
  private readonly listeners: Listeners = {};

  constructor(private readonly script: string) {}

  on<Name extends keyof InsideMessages>(name: Name, listener: Listener<InsideMessages[Name]>): void {
    (this.listeners as Record<string, unknown>)[name] = listener;
  }

  /** Called for the view's page, and for each frame that has its own session. */
  async open(session: Session): Promise<void> {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name !== INSIDE_BINDING) return;
      const message = JSON.parse(String(payload)) as InsideMessage;
      (this.listeners[message.name] as Listener<unknown> | undefined)?.(message.value, (expression) =>
        session.send('Runtime.evaluate', { expression, contextId, userGesture: true }).catch(() => {}),
      );
    });
    // The browser keeps every object that the page logs, so that this session could inspect it.
    let logged = 0;
    const onLogged = () => {
      if (++logged % MAX_KEPT_MESSAGES === 0) session.tell('Runtime.releaseObjectGroup', { objectGroup: 'console' });
    };
    session.on('Runtime.consoleAPICalled', onLogged);
    session.on('Runtime.exceptionThrown', onLogged);
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: INSIDE_BINDING, executionContextName: INSIDE_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.script, worldName: INSIDE_WORLD }),
    ]);
  }
}
