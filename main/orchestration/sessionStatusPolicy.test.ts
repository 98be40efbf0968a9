import { beforeEach, expect, it } from 'vitest';
import type { Session } from '@/shared/types/session';
import { createSessionStatusPolicy, type SessionStatusPolicy } from './sessionStatusPolicy';

let record: Pick<Session, 'status' | 'needsInput'>;
let streaming: boolean;
let policy: SessionStatusPolicy;

beforeEach(() => {
  record = { status: 'backlog', needsInput: false };
  streaming = false;
  policy = createSessionStatusPolicy({
    updateStatus: async (_id, patch) => Object.assign(record, patch),
    clearNeedsInput: async () => Object.assign(record, { needsInput: false }),
  });
  policy.setStreamingCheck(() => streaming);
});

const working = { status: 'in-progress', needsInput: false };
const waiting = { status: 'review', needsInput: true };
const idle = { status: 'review', needsInput: false };

type Report = (policy: SessionStatusPolicy) => Promise<void>;
const sent: Report = (p) => {
  streaming = true;
  return p.sendAccepted('s');
};
const returned: Report = (p) => {
  streaming = false;
  return p.foregroundActivityEnded('s');
};
const task =
  (status: string): Report =>
  (p) =>
    p.backgroundTaskUpdated('s', 'call', status, true);

it.each<[string, [Report, object][]]>([
  [
    'a turn',
    [
      [sent, working],
      [(p) => p.turnCompleted('s'), working],
      [returned, waiting],
      [(p) => p.markSeen('s'), idle],
    ],
  ],
  [
    'a turn that was stopped',
    [
      [sent, working],
      [(p) => p.turnAborted('s'), working],
      [returned, idle],
    ],
  ],
  [
    'a question and its answer',
    [
      [sent, working],
      [(p) => p.promptArrived('s'), waiting],
      [(p) => p.markSeen('s'), waiting],
      [(p) => p.promptAnswered('s'), working],
    ],
  ],
  [
    'a question that is withdrawn after a turn whose end the user has not seen',
    [
      [sent, working],
      [(p) => p.turnCompleted('s'), working],
      [returned, waiting],
      [(p) => p.promptArrived('s'), waiting],
      [(p) => p.promptWithdrawn('s'), waiting],
      [(p) => p.markSeen('s'), idle],
    ],
  ],
  [
    'background work that outlives its turn',
    [
      [sent, working],
      [task('in_progress'), working],
      [(p) => p.turnCompleted('s'), working],
      [returned, working],
      [(p) => p.markSeen('s'), working],
      [task('failed'), idle],
    ],
  ],
  [
    'a compaction between turns',
    [
      [(p) => p.compactionEnded('s'), { status: 'backlog' }],
      [(p) => p.compactionStarted('s'), working],
      [(p) => p.compactionEnded('s'), idle],
    ],
  ],
  [
    'background work that ends with its session',
    [
      [task('pending'), working],
      [(p) => p.sessionClosed('s'), idle],
    ],
  ],
])('shows the right status during %s', async (_name, steps) => {
  for (const [report, expected] of steps) {
    await report(policy);
    expect(record).toMatchObject(expected);
  }
});

it('does not reject if a write fails', async () => {
  const broken = createSessionStatusPolicy({
    updateStatus: () => Promise.reject(new Error('disk full')),
    clearNeedsInput: () => Promise.reject(new Error('disk full')),
  });
  await broken.turnCompleted('s');
  await expect(broken.markSeen('s')).resolves.toBeUndefined();
});
