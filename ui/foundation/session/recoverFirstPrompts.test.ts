import { afterEach, expect, it, vi } from 'vitest';
import type { SessionMeta } from '@/shared/types/session';

vi.mock('../toast');
afterEach(() => {
  vi.clearAllMocks();
  localStorage.clear();
  vi.useRealTimers();
});

const newPage = async () => {
  vi.resetModules();
  const { recoverFirstPrompts } = await import('./recoverFirstPrompts');
  recoverFirstPrompts();
  const { useCodeSessionStore: store } = await import('./sessionStore');
  const { useSessionDataStore } = await import('../stores/sessionDataStore');
  return {
    store,
    ...(await import('./testing/testSession')),
    ...(await import('./drafts')),
    ...(await import('../toast')),
    list: (...sessions: Partial<SessionMeta>[]) =>
      useSessionDataStore.getState().applyEvent({ type: 'sessionMetasChanged', sessions: sessions as SessionMeta[] }),
  };
};

const own = { id: 'own', scope: 'code', projectId: 'shop', title: 'Look' } as const;
const attachments = [{ path: 'red.png', mimeType: 'image/png', blobId: 'red' }];
const prompt = { draft: ' Look', attachments };
const choices = { branch: 'fix' };
const later = new Date(3000).toISOString();

it.each([
  { what: 'to its session if it was not sent', sessions: [own], there: prompt },
  { what: 'back if its session could not be created', sessions: [], back: { ...prompt, choices }, notices: 1 },
  {
    what: 'back if the only session that begins with the same words is in another project',
    sessions: [{ ...own, projectId: 'tools' }],
    back: { ...prompt, choices },
    notices: 1,
  },
  {
    what: 'back if the only session that begins with the same words is older',
    sessions: [{ ...own, lastUserPromptAt: new Date(1000).toISOString() }],
    back: { ...prompt, choices },
    notices: 1,
  },
  { what: 'nowhere if it was sent', sessions: [{ ...own, lastUserPromptAt: later }] },
  {
    what: 'nowhere if it was sent and the agent has renamed the session',
    sessions: [{ ...own, title: 'A picture', createdAt: later, lastUserPromptAt: later }],
  },
  { what: 'nowhere if an agent in a terminal starts with it', sessions: [{ ...own, codeMode: 'cli' as const }] },
])('a first prompt left over from before a reload goes $what', async ({ sessions, there, back, notices = 0 }) => {
  vi.useFakeTimers({ toFake: ['Date'], now: 2000 });
  const earlier = await newPage();
  const { id, write } = earlier.newSessionDraft(earlier.store, 'shop');
  const { addAttachment, choose, moveDraft } = earlier.store.getState();
  write(' Look');
  addAttachment(id, attachments[0]!);
  choose(id, choices);
  moveDraft(id, earlier.firstPromptId(id));

  // This page is reloaded before it receives the list of sessions.
  await newPage();
  const { store, list, showToast } = await newPage();
  list(...sessions);
  const { [id]: draft, own: session } = store.getState().sessions;
  const nothing = { draft: '', attachments: [] };
  expect(session ?? nothing).toMatchObject(there ?? nothing);
  expect(draft ?? nothing).toMatchObject(back ?? nothing);
  expect(vi.mocked(showToast).mock.calls).toHaveLength(notices);
  expect(Object.keys(localStorage).filter((key) => key.includes('sent-'))).toEqual([]);
});
