// Typed events for the shell's objects.
import type { Emits, Unsubscribe } from '../contract';

export class Emitter<Events> implements Emits<Events> {
  private readonly listeners = new Map<keyof Events, Set<(details: never) => void>>();

  on<Name extends keyof Events>(event: Name, listener: (details: Events[Name]) => void): Unsubscribe {
    // Use a separate wrapper for each call, so that the same function can be added twice and removed once.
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
      // An error in one listener must not affect the others; it is reported like any uncaught error.
      try {
        (listener as (details: Events[Name]) => void)(details);
      } catch (error) {
        queueMicrotask(() => {
          throw error;
        });
      }
    }
  }

  /** Emits an event that listeners can prevent, and returns true if none of them did. */
  protected allows<Name extends keyof Events>(event: Name, details: Omit<Events[Name], 'preventDefault'>): boolean {
    let allowed = true;
    this.emit(event, { ...details, preventDefault: () => (allowed = false) } as Events[Name]);
    return allowed;
  }
}
