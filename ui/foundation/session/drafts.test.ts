import { afterEach, expect, it, vi } from 'vitest';
import { imageReferenceTag as tag } from '@/shared/utils/imageReferences';
import { unsentOperations, unsentPrompts } from '@/test/support/unsentPrompts';

afterEach(() => {
  localStorage.clear();
  unsentPrompts.clear();
  vi.unstubAllGlobals();
  vi.useRealTimers();
});

const newStores = async () => {
  vi.resetModules();
  return { ...(await import('./sessionStore')), ...(await import('./testing/testSession')) };
};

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

it('shows the draft of a session that is still loading, and keeps what is typed there until it has loaded', async () => {
  unsentPrompts.set('old', { id: 'old', composer: 's', text: 'half', attachments: [] });
  const { useChatStore, loaded } = await newStores();
  const { setActiveSession, setDraft, applyEvent } = useChatStore.getState();
  const draft = () => useChatStore.getState().sessions.s?.draft;
  setActiveSession('s');
  expect(draft()).toBe('half');
  setDraft('s', 'half a prompt');
  applyEvent({ ...loaded([{ type: 'user', content: 'Hi' }]), sessionId: 's' });
  expect(draft()).toBe('half a prompt');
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

it('restores a draft without the files that were still being stored, and without references to them', async () => {
  const { useChatStore, newSessionDraft } = await newStores();
  const { arrivingAttachment } = await import('./draftAttachments');
  const { id, write } = newSessionDraft(useChatStore);
  const { addAttachment, settleAttachment } = useChatStore.getState();
  const arriving = ['a.png', 'b.png', 'c.txt'].map((name) => arrivingAttachment(new File(['1'], name)));
  for (const attachment of arriving) addAttachment(id, attachment);
  write(`Compare ${tag(1)} with ${tag(2)} now`);
  const restored = async () => {
    const { sessions } = (await newStores()).useChatStore.getState();
    return [sessions[id]?.draft, sessions[id]?.attachments];
  };
  expect(await restored()).toEqual(['Compare with now', []]);
  settleAttachment(arriving[1]!.path, picture);
  expect(await restored()).toEqual([`Compare with ${tag(1)} now`, [picture]]);
});

it('gives a prompt an id that it keeps when it moves, and that the next one does not get', async () => {
  const { useChatStore, newSessionDraft } = await newStores();
  const ids = () => [...unsentPrompts.values()].map(({ id, text, isSubmitted }) => [id, text, isSubmitted]);
  const { id: composer, write } = newSessionDraft(useChatStore);
  write('L');
  const [[id]] = ids() as [[string]];
  write('Look');
  useChatStore.getState().submitFirstPrompt(composer);
  write('Next');
  expect(ids()).toEqual([
    [id, 'Look', true],
    [expect.not.stringMatching(id), 'Next', undefined],
  ]);
});

it('adds drafts that arrive late to the text typed since', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  const left = { id: 'old', composer: 'new:chat:chat', text: 'Hello', attachments: [picture] };
  unsentPrompts.set('old', left);
  let answer = () => {};
  vi.stubGlobal('vexel', {
    ...unsentOperations,
    readUnsent: () => new Promise((resolve) => (answer = () => resolve({ ok: true, data: [left] }))),
  });
  const opening = newStores();
  await vi.waitFor(() => expect(vi.getTimerCount()).toBe(1));
  vi.runAllTimers();
  const { useChatStore, newSessionDraft } = await opening;
  const draft = newSessionDraft(useChatStore);
  draft.write('there');
  newSessionDraft(useChatStore, 'other').write('Kept');
  expect([...unsentPrompts.values()]).toEqual([left]);
  answer();
  await vi.waitFor(() => expect(draft.read()).toBe('Hello\nthere'));
  const kept = [...unsentPrompts.values()].map(({ text, attachments }) => [text, attachments.length]);
  expect(kept).toEqual(
    expect.arrayContaining([
      ['Hello\nthere', 1],
      ['Kept', 0],
    ]),
  );
});

it('takes over the drafts that earlier versions stored', async () => {
  localStorage.setItem('vexel-new-session-drafts:chat', '{"chat":"Hello"}');
  localStorage.setItem('vexel-new-session-drafts:code', '{"shop":"half a pro","tools":""}');
  localStorage.setItem('vexel-new-session-attachments', JSON.stringify({ 'code:shop': [picture], 'chat:chat': [] }));
  localStorage.setItem('vexel-draft:s', 'typed');
  localStorage.setItem('vexel-draft-attachments:s', JSON.stringify([picture]));
  // The second page finds them in the main process.
  for (const _page of ['first', 'second']) {
    const { useCodeSessionStore, useChatStore, newSessionDraft } = await newStores();
    expect(newSessionDraft(useChatStore).read()).toBe('Hello');
    expect(Object.values(useCodeSessionStore.getState().sessions)).toMatchObject([
      { draft: 'half a pro', attachments: [picture] },
    ]);
    useCodeSessionStore.getState().setActiveSession('s');
    expect(useCodeSessionStore.getState().sessions.s).toMatchObject({ draft: 'typed', attachments: [picture] });
    expect(localStorage).toHaveLength(0);
  }
});

it('takes over what earlier versions had not sent', async () => {
  const store = (key: string, value: unknown) =>
    localStorage.setItem(key, typeof value === 'string' ? value : JSON.stringify(value));
  const leftover = (id: string) => [{ id, prompt: id, attachments: [picture], queuedAt: 2000 }];
  store('vexel-draft:new:code:shop', 'typed since');
  store('vexel-draft:sent-new:code:shop', 'first prompt');
  // The user has deleted the first prompt of a new session.
  store('vexel-draft:unused', '');
  unsentPrompts.set('unused', { id: 'unused', composer: 'unused', text: 'First', attachments: [] });
  store('vexel-sent:lost', leftover('sent'));
  store('vexel-sent:arrived', leftover('arrived'));
  store('vexel-queue:arrived', leftover('queued'));
  store('vexel-steered:gone', leftover('deleted'));
  const sessions = [{ id: 'lost' }, { id: 'arrived', lastUserPromptAt: new Date(2000).toISOString() }];
  const listAllSessionsMetas = async () => ({ ok: true, data: [{ projectId: '', sessions }] });
  let copies = 0;
  const readUnsent = () => {
    copies = localStorage.length;
    return unsentOperations.readUnsent();
  };
  vi.stubGlobal('vexel', { ...unsentOperations, listAllSessionsMetas, readUnsent });
  await newStores();
  // The main process has stored the prompts only when it answers.
  expect(copies).toBe(7);
  expect([...unsentPrompts.values()].map(({ composer, text, isSubmitted }) => [composer, text, !!isSubmitted])).toEqual(
    [
      ['new:code:shop', 'typed since', false],
      ['new:code:shop', 'first prompt', true],
      ['lost', 'sent', true],
      ['arrived', 'queued', true],
    ],
  );
  expect(localStorage).toHaveLength(0);
});
