// "Copy to chat": adds the file that is open in a panel to the session's composer, and quotes the selected text. Each
// preview registers itself under an id, which the window's context menu reports.
import type { MainEventOf } from '@/bridge/events';
import { fileBaseName, toAbsolutePath } from '@/shared/utils/filePaths';
import { isInTerminal } from '@/shared/utils/sessions';
import { errorMessage, loggableError } from '../errorMessage';
import { ipc } from '../ipc';
import { arrivingAttachment } from '../session/draftAttachments';
import type { ModeSessionStore } from '../session/sessionStore';
import { streamStoreOwningSessionId } from '../session/sessionStores';
import { findSessionByAnyId } from '../stores/sessionDataStore';
import { showToast } from '../toast';
import { allWorkPanelStores } from './workPanelStores';

export interface CopyToChatTarget {
  sessionId: string;
  /** Relative to `cwd`, or absolute. */
  filePath: string;
  cwd: string;
}

interface CopyOptions {
  selectionText?: string | null;
  /** Line numbers start at 1, and both lines are included. Without a range, the whole file is attached. */
  range?: { startLine: number; endLine: number } | null;
}

const targets = new Map<string, CopyToChatTarget>();

/** Pass null to unregister. */
export function registerCopyToChatTarget(id: string, target: CopyToChatTarget | null): void {
  if (target) targets.set(id, target);
  else targets.delete(id);
}

/** Does nothing if the preview has disappeared while the menu was open. */
export function applyCopyToChat({ contextId, selectionText }: MainEventOf<'copyToChat'>): void {
  const target = targets.get(contextId);
  if (target) void copyPreviewToChat(target, { selectionText });
}

/** Never rejects: if nothing could be attached, the user is told why. */
export async function copyPreviewToChat(
  target: CopyToChatTarget,
  { selectionText, range }: CopyOptions,
): Promise<void> {
  const { sessionId, filePath, cwd } = target;
  const quoted = selectionText?.trim() ? selectionText : undefined;
  const store = streamStoreOwningSessionId(sessionId);
  if (quoted && !store) console.warn('copyToChat: no stream store owns session', sessionId);
  // The prompt waits for it, as for a dropped file.
  const arriving = arrivingAttachment({ name: fileBaseName(filePath) });
  store?.getState().addAttachment(sessionId, arriving);
  try {
    const path = toAbsolutePath(cwd, filePath);
    const attachment = await ipc.readFileForAttachment(sessionId, path, range?.startLine, range?.endLine);
    store?.getState().settleAttachment(arriving.path, attachment);
  } catch (error) {
    store?.getState().settleAttachment(arriving.path, 'failed');
    console.warn('copyToChat: attach failed', loggableError(error));
    showToast('error', `Copy to chat failed for ${filePath}: ${errorMessage(error)}`);
    return;
  }
  if (quoted && store) insertPreviewQuote(store, sessionId, quoted);
  for (const panel of allWorkPanelStores) panel.getState().setFilesDrawerOpen(sessionId, false);
  const session = findSessionByAnyId(sessionId);
  // The composer is hidden while the agent runs in its terminal.
  if (session && isInTerminal(session))
    showToast('info', 'Added to the prompt in the Chat UI. Click "Switch to UI" to see it.');
}

/** Inserts the quote below what the user has typed so far. What they type next begins on a line of its own. */
function insertPreviewQuote(store: ModeSessionStore, sessionId: string, text: string): void {
  const { sessions, setDraft } = store.getState();
  const draft = sessions[sessionId]?.draft.trimEnd();
  setDraft(sessionId, `${draft ? `${draft}\n\n` : ''}${quoteBlock(text)}\n`);
}

const quoteBlock = (text: string): string =>
  text
    .replaceAll('\r\n', '\n')
    .replace(/\n+$/, '')
    .split('\n')
    .map((line) => (line === '' ? '>' : `> ${line}`))
    .join('\n');
