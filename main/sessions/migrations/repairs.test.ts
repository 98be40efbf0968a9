import fs from 'node:fs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useTempDir } from '@/test/support/tempDir';
import { oldSessions } from '../testing/oldSessions';

const dir = useTempDir();
let sessions: ReturnType<typeof oldSessions>;
const begin = (projects?: Parameters<typeof oldSessions>[1]) => (sessions = oldSessions(dir(), projects));

beforeEach(() => void vi.spyOn(console, 'error').mockImplementation(() => {}));
afterEach(() => vi.restoreAllMocks());

const messages = [{ role: 'user', content: 'Hello' }];
const names = () => Object.keys(sessions.files()).sort();

it('assigns sessions to the project that they were created for, and leaves the others unchanged', async () => {
  begin([
    { id: 'shop', name: 'Shop', repository: 'team/shop' },
    { id: 'tides', name: 'Tides', repository: 'team/tides' },
    { id: 'one', repository: 'one/api' },
    { id: 'two', repository: 'two/api' },
  ]);
  sessions.put({ id: 'by-id', project: 'tides', projectId: 'shop', messages });
  sessions.put({ id: 'by-name', project: 'Tides', messages });
  sessions.put({ id: 'by-end', repo: 'tides', projectId: 'gone', messages });
  const unchanged = ['current', 'unclear'];
  sessions.put({ id: 'current', repo: '', projectId: 'shop', messages });
  sessions.put({ id: 'unclear', repo: 'api', projectId: 'gone', messages });
  // A copy made by hand has the id of the original session, and must not replace it.
  sessions.put({ id: 'current', project: 'Tides', messages: [] }, 'current copy.json');
  sessions.put([] as never, 'list.json');
  fs.mkdirSync(sessions.place('folder.json'));
  const before = sessions.files();

  expect(await sessions.store.reconcileProjectIds()).toBe(4);
  for (const id of ['by-id', 'by-name', 'by-end', 'current copy']) {
    expect(sessions.read(`${id}.json`), id).toMatchObject({ projectId: 'tides' });
  }
  for (const id of unchanged) expect(sessions.files()[`${id}.json`]).toBe(before[`${id}.json`]);
});

it("removes an empty session that has the agent's id of another session", async () => {
  begin();
  sessions.put({ id: 'real', acpSessionId: 'shell', messages });
  sessions.put({ id: 'other', acpSessionId: 'waiting', messages });
  sessions.put({ id: 'shell', messages: [] });
  sessions.put({ id: 'waiting', messages: [], queuedMessages: [{ prompt: 'Not sent yet' }] });
  sessions.put({ id: 'new', messages: [] });
  expect(await sessions.store.removeShadowShells()).toBe(1);
  expect(names()).toEqual(['new.json', 'other.json', 'real.json', 'waiting.json']);
});

describe('a card of the old board and its conversation', () => {
  const card = {
    id: 'card',
    acpSessionId: 'talk',
    title: 'Card',
    status: 'review',
    updatedAt: '2025-01-02',
    messages: [],
  };
  const talk = { id: 'talk', acpSessionId: 'acp', title: 'Talk', projectId: 'p', updatedAt: '2025-01-01', messages };

  it('become one session', async () => {
    begin();
    sessions.put(card);
    sessions.put(talk);
    sessions.put({ ...talk, title: 'Copy' }, 'talk copy.json');
    expect(await sessions.store.mergeCrossLinkedStubs()).toBe(1);
    expect(names()).toEqual(['talk copy.json', 'talk.json']);
    expect(sessions.read('talk.json')).toMatchObject({
      ...talk,
      title: 'Card',
      status: 'review',
      updatedAt: '2025-01-02',
    });
    expect(sessions.read('talk copy.json').title).toBe('Copy');
  });

  it.each([
    ['two cards refer to it', [card, { ...card, id: 'second' }, talk]],
    ['the card has messages of its own', [{ ...card, messages }, talk]],
    ['the conversation is empty too', [card, { ...talk, messages: [] }]],
    ['the conversation refers back to the card', [card, { ...talk, acpSessionId: 'card' }]],
    ['the conversation refers to itself', [card, { ...talk, acpSessionId: 'talk' }]],
  ])('stay separate if %s', async (_name, records) => {
    begin();
    for (const record of records) sessions.put(record);
    const before = sessions.files();
    expect(await sessions.store.mergeCrossLinkedStubs()).toBe(0);
    expect(sessions.files()).toEqual(before);
  });

  it('are merged even if the card cannot be removed until a later startup, which keeps it if it was used', async () => {
    begin();
    for (const id of ['a', 'b', 'c']) {
      sessions.put({ ...card, id: `card-${id}`, acpSessionId: id });
      sessions.put({ ...talk, id });
    }
    const locked = vi.spyOn(fs.promises, 'rm').mockRejectedValue(new Error('locked'));
    expect(await sessions.store.mergeCrossLinkedStubs()).toBe(3);
    expect(await sessions.store.mergeCrossLinkedStubs()).toBe(0);
    locked.mockRestore();
    sessions.put({ ...card, id: 'card-b', messages });
    fs.rmSync(sessions.place('card-c.json'));
    expect(await sessions.store.mergeCrossLinkedStubs()).toBe(1);
    expect(names()).toEqual(['a.json', 'b.json', 'c.json', 'card-b.json']);
    expect(sessions.read('.cross-links-merged')).toEqual({ merged: 1, pendingDeletes: [] });
  });
});
