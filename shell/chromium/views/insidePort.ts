// Hears the shell's own script within a view's documents. It runs in a world that the documents cannot see, so nothing
// that arrives here was made up by a page; what it tells of a page is still that page's word.
import { INSIDE_BINDING, INSIDE_WORLD, type InsideMessage, type InsideMessages } from '../../wire';
import type { Session } from '../connection';

type Listeners = { [Name in keyof InsideMessages]?: (value: InsideMessages[Name]) => void };

export class InsidePort {
  private readonly listeners: Listeners = {};

  constructor(
    private readonly session: Session,
    private readonly script: string,
  ) {
    session.on('Runtime.bindingCalled', ({ name, payload }) => {
      if (name !== INSIDE_BINDING) return;
      const message = JSON.parse(String(payload)) as InsideMessage;
      (this.listeners[message.name] as ((value: unknown) => void) | undefined)?.(message.value);
    });
  }

  on<Name extends keyof InsideMessages>(name: Name, listener: (value: InsideMessages[Name]) => void): void {
    (this.listeners as Record<string, unknown>)[name] = listener;
  }

  async open(): Promise<void> {
    await this.session.send('Runtime.addBinding', { name: INSIDE_BINDING, executionContextName: INSIDE_WORLD });
    await this.session.send('Page.addScriptToEvaluateOnNewDocument', { source: this.script, worldName: INSIDE_WORLD });
  }
}
