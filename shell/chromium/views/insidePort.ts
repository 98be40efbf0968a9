// Hears the shell's own script within a view's documents, those of frames included. It runs in a world that the
// documents cannot see, so nothing that arrives here was made up by a page; what it tells of a page is still that
// page's word.
import { INSIDE_BINDING, INSIDE_WORLD, type InsideMessage, type InsideMessages } from '../../viewWire';
import type { Session } from '../connection';

/** Runs code where a document spoke, as the user's doing. Settles when that is done, or the document has gone. */
export type RunInside = (expression: string) => Promise<unknown>;
type Listener<Value> = (value: Value, run: RunInside) => void;
type Listeners = { [Name in keyof InsideMessages]?: Listener<InsideMessages[Name]> };

export class InsidePort {
  private readonly listeners: Listeners = {};

  constructor(private readonly script: string) {}

  on<Name extends keyof InsideMessages>(name: Name, listener: Listener<InsideMessages[Name]>): void {
    (this.listeners as Record<string, unknown>)[name] = listener;
  }

  /** For the view's page, and for each frame that has a session of its own. */
  async open(session: Session): Promise<void> {
    session.on('Runtime.bindingCalled', ({ name, payload, executionContextId: contextId }) => {
      if (name !== INSIDE_BINDING) return;
      const message = JSON.parse(String(payload)) as InsideMessage;
      (this.listeners[message.name] as Listener<unknown> | undefined)?.(message.value, (expression) =>
        session.send('Runtime.evaluate', { expression, contextId, userGesture: true }).catch(() => {}),
      );
    });
    await Promise.all([
      session.send('Runtime.enable'),
      session.send('Runtime.addBinding', { name: INSIDE_BINDING, executionContextName: INSIDE_WORLD }),
      session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.script, worldName: INSIDE_WORLD }),
    ]);
  }
}
