// How far each session's files tree was scrolled, for as long as the session has a record in a work panel.
import { allWorkPanelStores } from './workPanelStores';

const scrollPositions = new Map<string, number>();

export const setFilesTreeScroll = (sessionId: string, top: number): void => void scrollPositions.set(sessionId, top);
export const getFilesTreeScroll = (sessionId: string): number | undefined => scrollPositions.get(sessionId);

/** The tree's scroller inside `root` is the element with `data-files-scroll`. */
export function restoreFilesTreeScroll(sessionId: string, root: ParentNode): void {
  const top = getFilesTreeScroll(sessionId);
  const scroller = root.querySelector('[data-files-scroll]');
  if (top && scroller) scroller.scrollTop = top;
}

function forgetGoneSessions(): void {
  for (const sessionId of scrollPositions.keys()) {
    if (!allWorkPanelStores.some((store) => sessionId in store.getState().panels)) scrollPositions.delete(sessionId);
  }
}
for (const store of allWorkPanelStores) store.subscribe(forgetGoneSessions);
