// The scroll position of each session's files tree, kept as long as a work panel contains the session.
import { allWorkPanelStores } from './workPanelStores';

const scrollPositions = new Map<string, number>();

export const setFilesTreeScroll = (sessionId: string, top: number): void => void scrollPositions.set(sessionId, top);
export const getFilesTreeScroll = (sessionId: string): number | undefined => scrollPositions.get(sessionId);

/** The scrolling element inside `root` has the attribute `data-files-scroll`. */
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
