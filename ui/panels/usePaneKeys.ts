// Determines which pane shows which tab. If a preview tab switches to another file, it keeps its pane, because creating
// an editor is slow.
import { useState } from 'react';
import type { WorkTabInstance } from '@/ui/foundation/panel/workTabs';

interface Panes {
  tabKey: string;
  instances: readonly WorkTabInstance[];
  /** The keys of the tabs, in the same order. */
  keys: readonly number[];
  nextKey: number;
}

function panesFor(tabKey: string, instances: readonly WorkTabInstance[], last: Panes): Panes {
  const lastTabs = last.tabKey === tabKey ? last.instances : [];
  let { nextKey } = last;
  const keys = instances.map(({ id }, index) => {
    const known = lastTabs.findIndex((tab) => tab.id === id);
    if (known >= 0) return last.keys[known]!;
    const before = lastTabs[index];
    const hasTurned = before?.preview && !instances.some((tab) => tab.id === before.id);
    return hasTurned ? last.keys[index]! : nextKey++;
  });
  return { tabKey, instances, keys, nextKey };
}

/** Returns a key for each tab. Tabs of different sessions never share a key. */
export function usePaneKeys(tabKey: string, instances: readonly WorkTabInstance[]): readonly number[] {
  const [last, setLast] = useState<Panes>({ tabKey, instances: [], keys: [], nextKey: 0 });
  if (last.tabKey === tabKey && last.instances === instances) return last.keys;
  const panes = panesFor(tabKey, instances, last);
  setLast(panes);
  return panes.keys;
}
