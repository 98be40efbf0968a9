// Session files of every age and condition: what the lists show of them, and what they contain after they are opened.
import fs from 'node:fs';
import { beforeEach, expect, it } from 'vitest';
import { AUTO_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { useTempDir } from '@/test/support/tempDir';
import { toMeta } from './sessionMeta';
import { oldSessions, type Stored } from './testing/oldSessions';

const dir = useTempDir();
let sessions: ReturnType<typeof oldSessions>;
beforeEach(() => (sessions = oldSessions(dir())));

const environment = { kind: 'local' };
const time = (day: number) => `2025-01-0${day}T00:00:00.000Z`;

/** Every field, in the order of a new file. */
const whole: Stored = {
  id: 'whole',
  acpSessionId: 'acp',
  title: 'Title',
  createdAt: time(1),
  updatedAt: time(3),
  lastUserPromptAt: time(2),
  scope: 'design',
  projectId: 'shop',
  repo: 'ana/shop',
  project: 'Shop',
  environment,
  firstPrompt: 'First',
  status: 'review',
  blockedBy: ['other'],
  permissionMode: 'plan',
  model: 'p/m',
  codeMode: 'chat',
  archived: true,
  pinned: true,
  commits: 1,
  files: 2,
  additions: 3,
  deletions: 4,
  baseRef: 'main',
  isWorktree: true,
  modelHistory: [{ modelId: 'p/m', messageIndex: 0 }],
  cwd: '/shop',
  scheduledRun: { taskId: 't', taskName: 'T', scheduledFor: 1, expiresAt: null, replied: false, outcome: 'failed' },
  needsInput: true,
  needsInputSince: 5,
  queuedMessages: [
    { id: 'q', prompt: 'Next', attachments: [], modelId: 'p/m', permissionMode: 'plan', queuedAt: 1, later: true },
  ],
  waitingSteers: ['Wait'],
  chosenAt: { model: 1, permissionMode: 2 },
  takenBack: [{ from: 1, to: 2 }],
  turnError: { text: 'Failed', kind: 'rate_limit', retryAtMs: 4, occurredAt: time(2) },
  usage: { used: 1, size: 2 },
  memberOfALaterVersion: { kept: true },
  messages: [{ role: 'user', content: 'Hello' }],
};

it('writes a record as it was read, except for what has changed', async () => {
  sessions.put(whole);
  await sessions.store.update('whole', { archived: false });
  const text = fs.readFileSync(sessions.place('whole.json'), 'utf8');
  expect(text).toBe(JSON.stringify({ ...whole, archived: false }, null, 2));
});

const AGES: [age: string, record: Stored, expected: Stored][] = [
  [
    'from before most members existed',
    { id: 'a', environment, createdAt: Date.parse(time(1)), description: 'Card' },
    // `lastUserPromptAt` marks the session as prompted, so that the agent's terminal doesn't send the description.
    {
      scope: 'code',
      codeMode: 'cli',
      createdAt: time(1),
      lastUserPromptAt: time(1),
      model: AUTO_MODEL_REF,
      permissionMode: 'default',
    },
  ],
  [
    'with the names of the first layout',
    {
      conversationId: 'b',
      sessionId: 'acp',
      mode: 'chat',
      environment,
      reviewReason: 'needs-input',
      reviewSince: 7,
      model: 'multi',
      prs: 1,
    },
    { acpSessionId: 'acp', scope: 'chat', needsInput: true, needsInputSince: 7, model: MULTI_MODEL_ID },
  ],
  [
    'of a remote session that was in terminal mode',
    { id: 'c', environment: { kind: 'remote', workspaceId: 'w' }, codeMode: 'cli' },
    { codeMode: 'chat' },
  ],
  ['without an environment', { id: 'd', environment: null }, { environment }],
];
it.each(AGES)('lists and opens a record %s', async (_age, record, expected) => {
  const id = String(record.id ?? record.conversationId);
  sessions.put({ ...record, messages: [] }, `${id}.json`);
  await sessions.store.bootstrapIndex();
  expect(sessions.store.findMetaSync(id)).toMatchObject(expected);
  expect(await sessions.store.get(id)).toMatchObject(expected);
});

it.each([
  ['Fix the loader', 'Fix the loader'],
  ['Imported from a harness log by session search', ''],
])('reads the description %j of an earlier version as the first prompt %j', async (description, firstPrompt) => {
  sessions.put({ id: 'a', description, environment, codeMode: 'chat', messages: [] });
  const session = await sessions.store.get('a');
  expect(session).toMatchObject({ firstPrompt });
  expect(session).not.toHaveProperty('description');
});

it('loses only the field that is damaged, and the lists show the same as the opened record', async () => {
  const { id: _id, messages, ...members } = whole;
  const spoilt = Object.keys(members).flatMap((key) =>
    [null, 'damaged', -1, true, {}, [null]].map((value, index) => ({ key, value, id: `${key}-${index}` })),
  );
  for (const { key, value, id } of spoilt) sessions.put({ id, ...members, [key]: value, messages }, `${id}.json`);
  await sessions.store.bootstrapIndex();
  for (const { key, id } of spoilt) {
    const opened = await sessions.store.get(id);
    expect({ ...opened, [key]: whole[key], id: 'whole' }).toEqual(whole);
    const listed = sessions.store.findMetaSync(id);
    // Only a later version knows where such a session runs.
    if (listed || key !== 'environment') expect(listed).toEqual(toMeta(opened!));
  }
});
