// Creates events when the user operates the page's controls, and passes them to the listeners. Without a listener, it
// does nothing.
import { attrNameToDisplayName } from './elements';

/** Increase this when attributes change their meaning, so that readers of the events can tell them apart. */
const ANALYTICS_VERSION = 1;

export interface AnalyticsEvent extends Record<string, unknown> {
  title: string;
  type: 'click' | 'change' | 'dialog';
}

export type Attributes = Record<string, string | number>;
type Listener = (title: string, attributes: Attributes) => void;

interface Configuration {
  heuristics: {
    /** The first one that returns an event wins. */
    click: ((element: Element) => AnalyticsEvent | undefined)[];
    mutation: ((node: Node, status: 'opened' | 'closed') => AnalyticsEvent | undefined)[];
  };
  /** Added to every event. */
  globalAttributesResolver: () => Record<string, unknown>;
  globalErrorHandler: (error: unknown) => void;
}

let configuration: Configuration = {
  heuristics: { click: [], mutation: [] },
  globalAttributesResolver: () => ({}),
  globalErrorHandler: () => {},
};
const listeners = new Map<string, Listener>();

export function initAnalytics(options: Configuration): void {
  configuration = options;
}

export function addListener(id: string, listener: Listener): () => void {
  listeners.set(id, listener);
  return () => void listeners.delete(id);
}

/** Converts names to display names. Values that are neither text, numbers nor booleans are left out. */
function serializeObject(record: Record<string, unknown>): Attributes {
  const attributes: Attributes = {};
  for (const [name, value] of Object.entries(record)) {
    if (typeof value === 'boolean') attributes[attrNameToDisplayName(name)] = value ? 'Yes' : 'No';
    else if (typeof value === 'string' || typeof value === 'number') attributes[attrNameToDisplayName(name)] = value;
  }
  return attributes;
}

/** A failure here must never disturb the control that the user operates. */
function guarded(work: () => void): void {
  if (listeners.size === 0) return;
  try {
    work();
  } catch (error) {
    console.error('[analytics] an event was lost:', error);
    configuration.globalErrorHandler(error);
  }
}

export const raiseEvent = ({ title, type, ...properties }: AnalyticsEvent): void =>
  guarded(() => {
    const attributes = serializeObject({
      eventType: attrNameToDisplayName(type),
      ...configuration.globalAttributesResolver(),
      ...properties,
      analyticsVersion: ANALYTICS_VERSION,
    });
    for (const listener of listeners.values()) listener(title, attributes);
  });

function firstEvent<Source extends unknown[]>(
  heuristics: ((...source: Source) => AnalyticsEvent | undefined)[],
  ...source: Source
): AnalyticsEvent | undefined {
  for (const heuristic of heuristics) {
    const event = heuristic(...source);
    if (event) return event;
  }
  return undefined;
}

/** Handles events before the page does, because using a control may change its text or remove it. */
export function watchElements(
  root: Document | Element,
  type: 'click' | 'change',
  toEvent: (element: Element) => AnalyticsEvent | undefined,
): () => void {
  const listener = ({ target }: Event) =>
    guarded(() => {
      const event = target instanceof Element && toEvent(target);
      if (event) raiseEvent(event);
    });
  root.addEventListener(type, listener, { capture: true, passive: true });
  return () => root.removeEventListener(type, listener, { capture: true });
}

export const watchOnClicks = (root: Element): (() => void) =>
  watchElements(root, 'click', (element) => firstEvent(configuration.heuristics.click, element));

/**
 * Watches only direct children of `root`: dialogs are there, and watching more would cost time with every rendered
 * word.
 */
export function watchBody(root: Element): () => void {
  const observer = new MutationObserver((records) =>
    guarded(() => {
      const { mutation } = configuration.heuristics;
      const events = records.flatMap(({ addedNodes, removedNodes }) => [
        ...Array.from(addedNodes, (node) => firstEvent(mutation, node, 'opened')),
        ...Array.from(removedNodes, (node) => firstEvent(mutation, node, 'closed')),
      ]);
      for (const event of events) if (event) raiseEvent(event);
    }),
  );
  observer.observe(root, { childList: true });
  return () => observer.disconnect();
}
