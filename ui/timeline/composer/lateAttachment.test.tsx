import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { AgentTimelineComposer } from './AgentTimelineComposer';

afterEach(cleanup);

it('adds images to the session they were dropped on, even if the user has switched to another one', async () => {
  const staged: ((reply: object) => void)[] = [];
  stubBridge({
    getConfig: () => ({}),
    stageImageAttachment: () => new Promise((resolve) => staged.push(resolve)),
  });
  const { setActiveSession, setDraft, addAttachment } = useChatStore.getState();
  const namesake = { path: 'image.png', mimeType: 'image/png', blobId: 'other' };
  setActiveSession('other');
  setDraft('other', 'Untouched');
  addAttachment('other', namesake);
  setActiveSession('meant');
  render(
    <ChatModeSessionProvider>
      <AgentTimelineComposer />
    </ChatModeSessionProvider>,
  );
  const drop = () => {
    const files = [new File(['1'], 'image.png')];
    fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
  };
  drop();
  drop();
  await expect.poll(() => staged).toHaveLength(1);
  await act(async () => setActiveSession('other'));
  await act(async () => staged[0]!({ blobId: 'first', mimeType: 'image/png' }));
  await expect.poll(() => staged).toHaveLength(2);
  await act(async () => staged[1]!({ blobId: 'second', mimeType: 'image/png' }));
  const { meant, other } = useChatStore.getState().sessions;
  expect(meant?.attachments).toMatchObject([{ blobId: 'first' }, { blobId: 'second' }]);
  expect(other).toMatchObject({ draft: 'Untouched', attachments: [namesake] });
});

it('sends a prompt with the files that an earlier composer of the session is still attaching', async () => {
  const staged: ((reply: object) => void)[] = [];
  const sent: object[] = [];
  stubBridge({
    getConfig: () => ({}),
    stageImageAttachment: () => new Promise((resolve) => staged.push(resolve)),
    send: (message: object) => {
      sent.push(message);
      return 'delivered';
    },
  });
  const { setActiveSession, setDraft } = useChatStore.getState();
  setActiveSession('mine');
  setDraft('mine', 'Look');
  render(
    <ChatModeSessionProvider>
      <AgentTimelineComposer />
    </ChatModeSessionProvider>,
  );
  const files = [new File(['1'], 'image.png')];
  fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
  await expect.poll(() => staged).toHaveLength(1);
  await act(async () => setActiveSession('other'));
  await act(async () => setActiveSession('mine'));
  fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' });
  expect(sent).toEqual([]);
  await act(async () => staged[0]!({ blobId: 'late', mimeType: 'image/png' }));
  await expect.poll(() => sent).toMatchObject([{ attachments: [{ blobId: 'late' }] }]);
});
