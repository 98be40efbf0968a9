// Tells a component that one row of a conversation changed. A store's own subscribers are all asked at every change,
// which with a component for each of thousands of rows would be felt at every key and every word.
import type { StoreApi } from 'zustand';
import { RowMap } from './rowMap';
import { ROW_COLLECTIONS, type RowCollection, type SessionStoreState } from './types';

/** Calls back when the row with this id changes, in whichever session. Gives the function that ends it. */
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
