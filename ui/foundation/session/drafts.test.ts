import { afterEach, expect, it, vi } from 'vitest';

afterEach(() => {
  localStorage.clear();
  vi.useRealTimers();
});

const newPage = () => {
  vi.resetModules();
  return import('./drafts');
};

it('restores typed and emptied drafts after a reload, but not those emptied by a first prompt', async () => {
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
  { what: 'a sent prompt that came back', sentAt: 3000, drafts: ['', ''] },
  { what: 'a queued prompt that came back', queuedAt: 3000, drafts: ['', ''] },
  { what: 'no text that was typed again', sentAt: 1000, queuedAt: 1000, drafts: ['Tell me', 'Tell'] },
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
  { when: 'the page is reloaded', event: () => dispatchEvent(new Event('pagehide')) },
  {
    when: 'the application ends after its turn',
    event: (store: Awaited<ReturnType<typeof newStores>>) =>
      store.useChatStore.getState().applyEvent({ type: 'agentDone', sessionId: 's', aborted: false }),
  },
])('keeps a draft typed while a prompt with the same beginning was queued, when $when', async ({ event }) => {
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

it('keeps the attachments of a prompt that returns to a session that is not open', async () => {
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

it('restores drafts for new sessions after a reload, with their attachments and choices', async () => {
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

it('migrates the drafts for new sessions from earlier versions', async () => {
  localStorage.setItem('vexel-new-session-drafts:chat', '{"chat":"Hello"}');
  localStorage.setItem('vexel-new-session-drafts:code', '{"shop":"half a pro","tools":""}');
  localStorage.setItem('vexel-new-session-attachments', JSON.stringify({ 'code:shop': [picture], 'chat:chat': [] }));
  // The second page finds them in the current format.
  for (const _page of ['first', 'second']) {
    const { useCodeSessionStore, useChatStore, newSessionDraft } = await newStores();
    expect(newSessionDraft(useChatStore).read()).toBe('Hello');
    expect(Object.values(useCodeSessionStore.getState().sessions)).toMatchObject([
      { draft: 'half a pro', attachments: [picture] },
    ]);
  }
});
