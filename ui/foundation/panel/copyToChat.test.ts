import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';
import { ARRIVING, isStored } from '@/shared/utils/attachments';
import { unsentOperations } from '@/test/support/unsentPrompts';
import { route } from '../eventDispatcher';
import { useChatStore } from '../session/sessionStore';
import { useSessionDataStore } from '../stores/sessionDataStore';
import { showToast } from '../toast';
import { copyPreviewToChat, registerCopyToChatTarget } from './copyToChat';
import { useChatWorkPanelStore } from './workPanelStores';

vi.mock('../toast');

const readFileForAttachment = vi.fn();
const target = { sessionId: 's', cwd: '/work/', filePath: 'docs/a.md' };
const read = { ok: true, data: { path: '/work/docs/a.md', content: '# A' } };
const draft = () => useChatStore.getState().sessions.s!.draft;
const isDrawerOpen = () => !!useChatWorkPanelStore.getState().filesDrawerOpen.s;

beforeEach(() => {
  vi.stubGlobal('vexel', { ...unsentOperations, readFileForAttachment });
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  readFileForAttachment.mockReset().mockResolvedValue(read);
  useChatStore.getState().setActiveSession('s');
  useChatStore.getState().setDraft('s', 'Look:');
  useChatWorkPanelStore.getState().setFilesDrawerOpen('s', true);
  registerCopyToChatTarget('preview', target);
});
afterEach(() => vi.restoreAllMocks());

it('attaches the previewed file, and quotes the selection below any text typed in the meantime', async () => {
  readFileForAttachment.mockImplementation(async () => {
    useChatStore.getState().setDraft('s', 'Look here:\n');
    return read;
  });
  route({ type: 'copyToChat', contextId: 'preview', selectionText: 'a\r\n\r\n b\r\n\r\n' });
  await expect.poll(draft).toBe('Look here:\n\n> a\n>\n>  b\n');
  expect(readFileForAttachment).toHaveBeenCalledExactlyOnceWith('s', '/work/docs/a.md', undefined, undefined);
  expect(useChatStore.getState().sessions.s!.attachments).toEqual([read.data]);
  expect(isDrawerOpen()).toBe(false);
});

it('attaches only the lines selected in the code, and does not quote white space', async () => {
  await copyPreviewToChat(target, { selectionText: ' \n', range: { startLine: 3, endLine: 5 } });
  expect(readFileForAttachment).toHaveBeenCalledExactlyOnceWith('s', '/work/docs/a.md', 3, 5);
  expect(draft()).toBe('Look:');
});

it('adds each excerpt to the draft before it has been read, and the same lines only once', async () => {
  const attachments = () => useChatStore.getState().sessions.s!.attachments;
  useChatStore.getState().discardDraft('s');
  const excerpt = { ...read.data, startLine: 3, endLine: 5 };
  readFileForAttachment.mockResolvedValue({ ok: true, data: excerpt });
  const copying = copyPreviewToChat(target, { range: { startLine: 3, endLine: 5 } });
  expect(attachments()).toMatchObject([{ name: 'a.md', blobId: ARRIVING }]);
  await copying;
  expect(attachments()).toEqual([excerpt]);
  await copyPreviewToChat(target, { range: { startLine: 3, endLine: 5 } });
  expect(attachments().filter(isStored)).toEqual([excerpt]);
});

it('says why a file could not be attached, and leaves the draft unchanged', async () => {
  readFileForAttachment.mockResolvedValue({ ok: false, error: { code: 'UNKNOWN', message: 'It is a folder.' } });
  await copyPreviewToChat(target, { selectionText: 'a' });
  expect(showToast).toHaveBeenCalledExactlyOnceWith('error', 'Copy to chat failed for docs/a.md: It is a folder.');
  expect([draft(), isDrawerOpen()]).toEqual(['Look:', true]);
});

it('says where to find the file if the agent runs in its terminal, which hides the composer', async () => {
  const session = { id: 's', scope: 'code', codeMode: 'cli' } as SessionMeta;
  useSessionDataStore.setState({ sessions: [session] });
  await copyPreviewToChat(target, {});
  expect(showToast).toHaveBeenLastCalledWith(
    'info',
    'Added to the prompt in the Chat UI. Click "Switch to UI" to see it.',
  );
});

it('ignores a preview that no longer exists', () => {
  registerCopyToChatTarget('preview', null);
  route({ type: 'copyToChat', contextId: 'preview', selectionText: null });
  expect(readFileForAttachment).not.toHaveBeenCalled();
});
