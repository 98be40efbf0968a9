// Typed events for the shell's objects.
import type { Emits, Unsubscribe } from '../contract';

export class Emitter<Events> implements Emits<Events> {
  private readonly listeners = new Map<keyof Events, Set<(details: never) => void>>();

  on<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe {
    // A wrapper of its own, so that the same function can listen twice and leave once.
    const entry = (details: Events[Name]) => listener(details);
    const all = this.listeners.get(event) ?? new Set();
    this.listeners.set(event, all.add(entry));
    return () => void all.delete(entry);
  }

  once<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe {
    const stop = this.on(event, (details) => {
      stop();
      listener(details);
    });
    return stop;
  }

  removeAllListeners(): void {
    this.listeners.clear();
  }

  protected emit<Name extends keyof Events>(event: Name, details: Events[Name]): void {
    for (const listener of [...(this.listeners.get(event) ?? [])]) {
      // One failing listener must not keep the others from hearing; its error is as visible as any uncaught one.
      try {
        (listener as (details: Events[Name]) => void)(details);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  /** Raises an event that listeners can prevent; true when nobody did. */
  protected allows<Name extends keyof Events>(event: Name, details: Omit<Events[Name], 'preventDefault'>): boolean {
    let allowed = true;
    this.emit(event, { ...details, preventDefault: () => (allowed = false) } as Events[Name]);
    return allowed;
  }
}
