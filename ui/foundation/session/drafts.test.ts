import { afterEach, expect, it, vi } from 'vitest';

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

const newPage = () => {
  vi.resetModules();
  return import('./drafts');
};

it('keeps for the next page what was typed and what was deleted, but not what a first prompt left empty', async () => {
  const page = await newPage();
  page.markDraftAuthoritative('typed', 'half a pro');
  page.markDraftAuthoritative('deleted', '');
  page.markDraftAuthoritative('sending', '');
  page.forgetStoredDraft('sending');
  expect(page.authoritativeDraft('sending')).toBe('');

  const { authoritativeDraft } = await newPage();
  expect(['typed', 'deleted', 'sending'].map(authoritativeDraft)).toEqual(['half a pro', '', undefined]);
});

const newStores = async () => {
  vi.resetModules();
  return { ...(await import('./sessionStore')), ...(await import('./testing/testSession')) };
};

it.each([
  { what: 'what was sent and came back', sentAt: 3000, drafts: ['', ''] },
  { what: 'what was queued and came back', queuedAt: 3000, drafts: ['', ''] },
  { what: 'nothing that was typed again', sentAt: 1000, queuedAt: 1000, drafts: ['Tell me', 'Tell'] },
])('drops $what', async ({ sentAt, queuedAt, drafts }) => {
  vi.useFakeTimers({ toFake: ['Date'], now: 2000 });
  const { useChatStore: earlier, newSessionDraft: earlierDraft } = await newStores();
  earlierDraft(earlier).write('Tell');
  earlier.getState().setActiveSession('s');
  earlier.getState().setDraft('s', 'Tell me');

  vi.setSystemTime(4000);
  const { useChatStore, newSessionDraft } = await newStores();
  const [text, permissionMode] = ['Tell me more', 'default' as const];
  const messages = sentAt ? [{ type: 'user' as const, content: text, timestamp: sentAt }] : [];
  const queued = { id: 'q', prompt: text, attachments: [], modelId: 'm', permissionMode };
  const context = { permissionMode, modelHistory: [], queuedMessages: queuedAt ? [{ ...queued, queuedAt }] : [] };
  useChatStore.getState().applyEvent({ type: 'loadMessages', sessionId: 's', messages, context });
  expect([useChatStore.getState().sessions.s?.draft, newSessionDraft(useChatStore).read()]).toEqual(drafts);
});

it.each([
  { when: 'the page is loaded again', event: () => dispatchEvent(new Event('pagehide')) },
  {
    when: 'everything ends after its turn',
    event: (store: Awaited<ReturnType<typeof newStores>>) =>
      store.useChatStore.getState().applyEvent({ type: 'agentDone', sessionId: 's', aborted: false }),
  },
])('keeps what was typed while a prompt with the same beginning waited in the queue, when $when', async ({ event }) => {
  vi.useFakeTimers({ toFake: ['Date'], now: 2000 });
  const earlier = await newStores();
  earlier.useChatStore.getState().setActiveSession('s');
  earlier.useChatStore.getState().setDraft('s', 'Fix the');
  vi.setSystemTime(4000);
  event(earlier);

  vi.setSystemTime(5000);
  const { useChatStore } = await newStores();
  const messages = [{ type: 'user' as const, content: 'Fix the second test', timestamp: 3000 }];
  const context = { permissionMode: 'default' as const, modelHistory: [] };
  useChatStore.getState().applyEvent({ type: 'loadMessages', sessionId: 's', messages, context });
  expect(useChatStore.getState().sessions.s?.draft).toBe('Fix the');
});

it('keeps the attachments of a prompt that comes back to a session which is not open', async () => {
  const attachments = [{ path: 'plan.png' }];
  const { setActiveSession, recoverBouncedDraft } = (await newStores()).useCodeSessionStore.getState();
  setActiveSession('left');
  setActiveSession('open');
  recoverBouncedDraft('left', { prompt: 'Look', attachments });

  const { useCodeSessionStore } = await newStores();
  useCodeSessionStore.getState().setActiveSession('left');
  expect(useCodeSessionStore.getState().sessions.left).toMatchObject({ draft: 'Look', attachments });
});

const picture = { path: 'red.png', mimeType: 'image/png', blobId: 'red' };

it('keeps drafts for new sessions for the next page, with all that belongs to them', async () => {
  const { useCodeSessionStore: earlier, newSessionDraft } = await newStores();
  const [shop, tools] = ['shop', 'tools'].map((projectId) => newSessionDraft(earlier, projectId));
  shop!.write('half a pro');
  earlier.getState().addAttachment(shop!.id, picture);
  earlier.getState().choose(shop!.id, { permissionMode: 'plan', branch: 'fix' });
  tools!.write('sent');
  tools!.write('');
  const { useCodeSessionStore, useChatStore } = await newStores();
  expect(Object.values(useCodeSessionStore.getState().sessions)).toMatchObject([
    { draft: 'half a pro', attachments: [picture], choices: { permissionMode: 'plan', branch: 'fix' } },
  ]);
  expect(useChatStore.getState().sessions).toEqual({});
});

it('takes over the drafts for new sessions that earlier versions have stored', async () => {
  localStorage.setItem('vexel-new-session-drafts:chat', '{"chat":"Hello"}');
  localStorage.setItem('vexel-new-session-drafts:code', '{"shop":"half a pro","tools":""}');
  localStorage.setItem('vexel-new-session-attachments', JSON.stringify({ 'code:shop': [picture], 'chat:chat': [] }));
  // The second page finds them in today's form.
  for (const _page of ['first', 'second']) {
    const { useCodeSessionStore, useChatStore, newSessionDraft } = await newStores();
    expect(newSessionDraft(useChatStore).read()).toBe('Hello');
    expect(Object.values(useCodeSessionStore.getState().sessions)).toMatchObject([
      { draft: 'half a pro', attachments: [picture] },
    ]);
  }
});
