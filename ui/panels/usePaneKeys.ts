// Which pane shows which tab. A preview tab that turns to another file keeps its pane, for an editor takes long to make.
import { useState } from 'react';
import type { WorkTabInstance } from '@/ui/foundation/panel/workTabs';

interface Panes {
  tabKey: string;
  instances: readonly WorkTabInstance[];
  /** Of the tabs, in their order. */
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

/** One key for each tab, also from session to session. */
export function usePaneKeys(tabKey: string, instances: readonly WorkTabInstance[]): readonly number[] {
  const [last, setLast] = useState<Panes>({ tabKey, instances: [], keys: [], nextKey: 0 });
  if (last.tabKey === tabKey && last.instances === instances) return last.keys;
  const panes = panesFor(tabKey, instances, last);
  setLast(panes);
  return panes.keys;
}
