// Pasted and dropped images on a slow disk. The tests control when each one has been stored.
import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { imageReferenceTag as tag } from '@/shared/utils/imageReferences';
import { ChatModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { showToast } from '@/ui/foundation/toast';
import { AgentTimelineComposer } from './AgentTimelineComposer';

vi.mock('@/ui/foundation/toast');

const { setActiveSession, setDraft, addAttachment } = useChatStore.getState();
const open = (sessionId: string) => act(async () => setActiveSession(sessionId));

let stored: ((blobId: string | Error) => void)[];
let calls: ReturnType<typeof stubBridge>;
const sent = () => calls.filter(([name]) => name === 'send').map(([, message]) => message);

beforeEach(() => {
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => {});
  stored = [];
  calls = stubBridge({
    getConfig: () => ({}),
    stageImageAttachment: () =>
      new Promise((resolve, reject) =>
        stored.push((result) =>
          result instanceof Error ? reject(result) : resolve({ blobId: result, mimeType: 'image/png' }),
        ),
      ),
  });
});
afterEach(cleanup);

function show(sessionId: string, draft: string): void {
  setActiveSession(sessionId);
  setDraft(sessionId, draft);
  render(
    <ChatModeSessionProvider>
      <AgentTimelineComposer />
    </ChatModeSessionProvider>,
  );
}
function drop(): void {
  const files = [new File(['1'], 'image.png')];
  fireEvent.drop(screen.getByRole('textbox'), { dataTransfer: { files, types: ['Files'] } });
}
const pressEnter = () => act(async () => void fireEvent.keyDown(screen.getByRole('textbox'), { key: 'Enter' }));
async function finishNext(result: string | Error): Promise<void> {
  await expect.poll(() => stored.length).toBeGreaterThan(0);
  await act(async () => stored.shift()!(result));
}

it('adds images to the session they were dropped on if the user opens another one, and sends neither prompt', async () => {
  const namesake = { path: 'image.png', mimeType: 'image/png', blobId: 'other' };
  setActiveSession('other');
  setDraft('other', 'Untouched');
  addAttachment('other', namesake);
  show('meant', 'Compare');
  drop();
  drop();
  await pressEnter();
  await open('other');
  await finishNext('first');
  await finishNext('second');
  await open('meant');
  await expect
    .poll(() => useChatStore.getState().sessions)
    .toMatchObject({
      meant: { draft: `Compare ${tag(1)} ${tag(2)} `, attachments: [{ blobId: 'first' }, { blobId: 'second' }] },
      other: { draft: 'Untouched', attachments: [namesake] },
    });
  expect(sent()).toEqual([]);
});

it.each([
  ['sends a prompt with', 'late', [{ text: `Look ${tag(1)} `, attachments: [{ blobId: 'late' }] }]],
  ['does not send a prompt without', new Error('Disk full'), []],
])('%s an image that was dropped before the user left the session and returned', async (_, result, expected) => {
  const sessionId = `left before ${String(result)}`;
  show(sessionId, 'Look');
  drop();
  await open('other');
  await open(sessionId);
  await pressEnter();
  expect(sent()).toEqual([]);
  await finishNext(result);
  await expect.poll(() => vi.mocked(showToast).mock.calls).toHaveLength(1 - expected.length);
  await expect.poll(sent).toMatchObject(expected);
});

it('updates a picture on disk that is dropped again, and refers to it only once', async () => {
  let reads = 0;
  stubBridge({
    getConfig: () => ({}),
    getPathForFile: () => '/a.png',
    readImageForAttachment: (_session: string, path: string) => ({ path, mimeType: 'image/png', blobId: `${++reads}` }),
  });
  show('again', 'Look');
  const attached = () => useChatStore.getState().sessions.again!.attachments.map(({ blobId }) => blobId);
  for (const version of ['1', '2']) {
    drop();
    await expect.poll(attached).toEqual([version]);
  }
  expect(useChatStore.getState().sessions.again!.draft).toBe(`Look ${tag(1)} `);
});
