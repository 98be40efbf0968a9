// Notifies a component when one row of a conversation changes. A store notifies all of its subscribers on every change.
// With one subscriber for each of thousands of rows, that would slow down every keystroke and every streamed word.
import type { StoreApi } from 'zustand';
import { RowMap } from './rowMap';
import { ROW_COLLECTIONS, type RowCollection, type SessionStoreState } from './types';

/** Calls `listener` when the row with this id changes, in any session. Returns the function that unsubscribes. */
export type SubscribeToRow = (collection: RowCollection, id: string, listener: () => void) => () => void;

const NO_ROWS = RowMap.of<unknown>();

export function rowSubscriptions(store: Pick<StoreApi<SessionStoreState>, 'subscribe'>): SubscribeToRow {
  const listeners = new Map<string, Set<() => void>>();

  store.subscribe(({ sessions }, { sessions: before }) => {
    if (sessions === before || listeners.size === 0) return;
    for (const id in sessions) {
      if (sessions[id] === before[id]) continue;
      for (const collection of ROW_COLLECTIONS) {
        const rows: RowMap<unknown> = sessions[id]![collection];
        for (const row of rows.changedIds(before[id]?.[collection] ?? NO_ROWS)) {
          for (const listener of listeners.get(`${collection}:${row}`) ?? []) listener();
        }
      }
    }
  });

  return (collection, id, listener) => {
    const key = `${collection}:${id}`;
    const ofRow = listeners.get(key) ?? new Set();
    listeners.set(key, ofRow.add(listener));
    return () => {
      ofRow.delete(listener);
      if (ofRow.size === 0 && listeners.get(key) === ofRow) listeners.delete(key);
    };
  };
}
