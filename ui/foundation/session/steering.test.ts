// Steers and returned prompts: whatever the order of their events, each message ends up in exactly one place.
import { expect, it } from 'vitest';
import type { FileAttachment } from '@/shared/types/attachment';
import { restoreDraft } from '@/shared/utils/restoreDraft';
import { latestDraft } from './drafts';
import { testSession } from './testing/testSession';

const STEER = 'use the\nother file';
const FILE: FileAttachment = { path: '/tmp/a.txt' };

const EVENTS: Record<string, Parameters<ReturnType<typeof testSession>['emit']>[0]> = {
  echo: { type: 'steerAcknowledged', text: STEER },
  drop: { type: 'steerQueueDropped', steering: [STEER], attachments: [FILE] },
  cancel: { type: 'streamCancelling', steerPrompt: STEER, steerPrompts: [STEER], attachments: [FILE] },
  /** A stop doesn't return steers that the agent has already picked up. */
  stop: { type: 'streamCancelling' },
  done: { type: 'agentDone', aborted: true },
};

it.each([
  [['echo'], 'bubble'],
  [['echo', 'stop'], 'bubble'],
  [['drop'], 'composer'],
  [['cancel', 'done'], 'composer'],
  [['cancel', 'drop'], 'composer'],
  [['stop', 'done', 'cancel'], 'composer'],
] as const)('after %j the steer is in one place: %s', (order, place) => {
  const { id, actions, emit, session } = testSession();
  actions.setActiveSession(id);
  emit({ type: 'streamStart' });
  actions.addUserMessage(id, STEER, { steerPending: true, attachments: [FILE] });
  emit(...order.map((name) => EVENTS[name]!));
  const bubbles = [...session().messages.values()].map(({ text }) => text);
  expect([bubbles, session().draft, session().attachments]).toEqual(
    place === 'bubble' ? [[STEER], '', []] : [[], STEER, [FILE]],
  );
  expect(session().timeline).toEqual(bubbles.map(() => expect.objectContaining({ steerPending: false })));
});

it('returns two steers in order, before any text typed since', () => {
  const { id, actions, emit, session, rows } = testSession();
  actions.addUserMessage(id, 'Go');
  emit({ type: 'streamStart' }, { type: 'streamToken', messageId: 'm', token: 'So' });
  for (const steer of ['A', 'B']) actions.addUserMessage(id, steer, { steerPending: true });
  actions.setDraft(id, 'C');
  actions.addAttachment(id, { path: 'C' });
  emit({ type: 'steerQueueDropped', steering: ['A', 'B'], attachments: [{ path: 'A' }, { path: 'B' }] });
  expect([rows(), session().draft, session().attachments.map(({ path }) => path)]).toEqual([
    ['Go', 'So'],
    'A\nB\nC',
    ['A', 'B', 'C'],
  ]);
  expect(latestDraft(id).draft).toBe('A\nB\nC');
  emit({ type: 'streamCancelling', steerPrompt: 'B\nC', attachments: [{ path: 'C' }] });
  expect([session().draft, session().attachments.length]).toEqual(['A\nB\nC', 3]);
});

it('keeps two pasted images with the same name apart, each with its tag, but attaches a file on disk only once', () => {
  const image = (blobId: string): FileAttachment => ({ path: 'image.png', mimeType: 'image/png', blobId });
  const file = (size: number): FileAttachment => ({ path: '/tmp/a.txt', size });
  const current = { text: 'typed ⟦Image 1⟧', attachments: [image('new'), file(2)] };
  const restored = { text: 'new ⟦Image 1⟧ old ⟦Image 2⟧', attachments: [file(1), image('new'), image('old')] };
  expect(restoreDraft(current, restored)).toEqual({
    text: 'new ⟦Image 2⟧ old ⟦Image 1⟧\ntyped ⟦Image 2⟧',
    attachments: [{ ...image('old'), path: 'image (1).png' }, image('new'), file(2)],
  });
});

it('returns a refused prompt to the composer', () => {
  const { id, actions, session, rows } = testSession();
  const bubbleId = actions.addUserMessage(id, 'Prompt', { attachments: [FILE] });
  actions.setDraft(id, 'more');
  actions.recoverBouncedDraft(id, { prompt: 'Prompt', attachments: [FILE], bubbleId });
  expect(rows()).toEqual([]);
  expect(session()).toMatchObject({
    draft: 'Prompt\nmore',
    attachments: [FILE],
    awaitingResponse: false,
    draftRecovered: true,
  });
  actions.setDraft(id, ' ');
  expect(session().draftRecovered).toBe(false);
});
