import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { AgentTimelineComposer } from './AgentTimelineComposer';

afterEach(cleanup);

it('adds an image to the session it was dropped on, even if the user has switched to another one', async () => {
  let finish: (() => void) | undefined;
  stubBridge({
    getConfig: () => ({}),
    stageImageAttachment: () =>
      new Promise((resolve) => (finish = () => resolve({ blobId: 'late', mimeType: 'image/png' }))),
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
  const files = [new File(['1'], 'image.png')];
  fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
  await expect.poll(() => finish).toBeDefined();
  await act(async () => setActiveSession('other'));
  await act(async () => finish?.());
  const { meant, other } = useChatStore.getState().sessions;
  expect(meant?.attachments).toMatchObject([{ blobId: 'late' }]);
  expect(other).toMatchObject({ draft: 'Untouched', attachments: [namesake] });
});
