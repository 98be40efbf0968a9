// The sessions with which a new demo opens. They show what the application is for, and say what to try next.
import { DEEPSEEK_MODEL_REF } from '@/shared/constants/models';
import type { FileAttachment } from '@/shared/types/attachment';
import type { Session } from '@/shared/types/session';
import type { ToolDiff } from '@/shared/types/toolCall';
import type { ChatMessage } from '@/shared/types/transcript';

/** Default values replace the missing fields when the application reads the session. */
export type DemoSession = Partial<Session> &
  Pick<Session, 'id' | 'title' | 'scope' | 'updatedAt' | 'messages'> & { acpSessionId: string; cwd: string };

interface Call {
  name: string;
  args?: Record<string, unknown>;
  output: string;
  diffs?: ToolDiff[];
  seconds: number;
}

interface Turn {
  minutesAgo: number;
  prompt: string;
  attachments?: FileAttachment[];
  thought: string;
  calls?: Call[];
  reply: string;
}

function messagesOf({ minutesAgo, prompt, attachments, thought, calls = [], reply }: Turn): ChatMessage[] {
  let timestamp = Date.now() - minutesAgo * 60_000;
  const messages: ChatMessage[] = [{ role: 'user', content: prompt, attachments, timestamp }];
  for (const { name, args = {}, output, diffs, seconds } of [
    { name: 'think', output: thought, seconds: 3 },
    ...calls,
  ]) {
    const id = `call-${messages.length}`;
    const call = { id, name, args, durationMs: seconds * 1000 };
    messages.push({ role: 'assistant', content: null, tool_calls: [call], timestamp });
    timestamp += call.durationMs;
    messages.push({ role: 'tool', tool_call_id: id, name, content: output, success: true, diffs, timestamp });
  }
  messages.push({ role: 'assistant', content: reply, responseModelId: DEEPSEEK_MODEL_REF, timestamp });
  return messages;
}

function session(fields: Omit<DemoSession, 'acpSessionId' | 'updatedAt' | 'messages'>, turn: Turn): DemoSession {
  const time = new Date(Date.now() - turn.minutesAgo * 60_000).toISOString();
  return {
    ...fields,
    acpSessionId: `agent-${fields.id}`,
    createdAt: time,
    updatedAt: time,
    lastUserPromptAt: time,
    codeMode: 'chat',
    status: 'review',
    usage: { used: 21_400, size: 200_000 },
    messages: messagesOf(turn),
  };
}

/** What the user and the agent have written. */
export const textsOf = ({ messages }: DemoSession): string[] =>
  messages.flatMap(({ role, content }) => (role !== 'tool' && content ? [content] : []));

/** A change of a file. The demo really makes all of them. */
const change = (path: string, oldText: string, newText: string): Call => ({
  name: oldText ? 'edit' : 'write',
  args: { path },
  output: `Changed ${path}`,
  diffs: [{ path, oldText, newText }],
  seconds: 5,
});

// ---- Chat

export const CRANE_FIGURES = {
  path: 'harbour/cranes.csv',
  text: `Crane,Built,Lifts,Idle,Cost per lift
North,2014,1204,12%,€31
South,2009,987,9%,€34
Old,1971,86,71%,€128
`,
};

/** The page that is open next to the conversation. */
export const CRANES_PAGE = {
  path: 'harbour/cranes.md',
  text: `# The three cranes

For Monday’s meeting.

> **Replace the old crane first.** It is idle most of the time, and each lift costs four times as much as with the other two.

| Crane | Lifts | Cost per lift |
|---|---:|---:|
| North, 2014 | 1,204 | €31 |
| South, 2009 | 987 | €34 |
| Old, 1971 | 86 | **€128** |

## Until the new crane is ready

1. North unloads the timber at the old quay.
2. South works on Saturdays too.
3. Ships longer than 90 m wait for high water.

## To decide

- [x] Which crane to replace
- [ ] Whether to buy or rent the new one
- [ ] Who tells the pilots
`,
};

const CRANES_REPLY = `**The old one.** Each lift costs four times as much, and the other two can take over its work:

| Crane | Lifts | Idle | Cost per lift |
|---|---:|---:|---:|
| North | 1,204 | 12% | €31 |
| South | 987 | 9% | €34 |
| Old | 86 | 71% | **€128** |

\`\`\`mermaid
flowchart LR
  A[Old crane stops] --> B[North and South<br/>share its work] --> C[New crane<br/>in autumn]
\`\`\`

I wrote [a page for Monday’s meeting](${CRANES_PAGE.path}), which is open on the right.

*This is a demo with a scripted AI agent. Say **hello** to it, or click **Code** at the top to see how it changes a project.*`;

const TRAIN_REPLY = `Yes, and only the last train leaves early:

| | Leave | Arrive | Sleep in |
|---|---|---|---|
| Thu | Vienna 21:25 | Venice 08:34 | the train |
| Fri | Venice 15:10 | Trieste 17:14 | Trieste |
| Sun | Trieste 06:38 | Vienna 15:55 | your own bed |

Book the night train first: its cabins for two are often gone a month before.`;

export const CRANES_SESSION = 'demo-cranes';

export const chatSessions = (home: string): DemoSession[] => [
  session(
    { id: CRANES_SESSION, title: 'Which crane to replace first', scope: 'chat', cwd: home },
    {
      minutesAgo: 12,
      prompt: 'Here are last month’s figures for our three cranes. Which one should we replace first?',
      attachments: [{ path: CRANE_FIGURES.path }],
      thought:
        'The old crane lifts the least, but that alone is no reason to replace it. I’ll compare the costs and check whether the other two can take over its work.',
      calls: [
        { name: 'read', args: { path: CRANE_FIGURES.path }, output: CRANE_FIGURES.text, seconds: 1 },
        change(CRANES_PAGE.path, '', CRANES_PAGE.text),
      ],
      reply: CRANES_REPLY,
    },
  ),
  session(
    { id: 'demo-train', title: 'A long weekend by night train', scope: 'chat', cwd: home },
    {
      minutesAgo: 180,
      prompt: 'Can I go from Vienna to Venice, Trieste and back between Thursday and Sunday, without a plane?',
      thought: 'The night train dictates the order, and everything else follows from that.',
      reply: TRAIN_REPLY,
    },
  ),
];

// ---- Code

export const DELIVERY = {
  path: 'src/delivery.ts',
  text: `/** In cents. */
export const rates = {
  letter: 160,
  parcel: 690,
};

export function delivery(sum: number) {
  return rates.parcel;
}
`,
};

const FREE_DELIVERY = `/** In cents. */
export const rates = {
  letter: 160,
  parcel: 490,
  freeFrom: 5000,
};

export function delivery(sum: number) {
  return sum >= rates.freeFrom ? 0 : rates.parcel;
}
`;

const DELIVERY_TEST = `import { expect, test } from 'vitest';
import { delivery } from './delivery';

test('is free from 50 euros', () => {
  expect(delivery(4999)).toBe(490);
  expect(delivery(5000)).toBe(0);
});
`;

const DELIVERY_REPLY = `Done, and the new test passes:

| Cart | Delivery |
|---|---:|
| €12.00 | €4.90 |
| €49.99 | €4.90 |
| €50.00 | free |

The rule is in \`src/delivery.ts:9\`. You can read every change on the right.

Shall I take gift cards off the cart’s total next? Type **go on**, and I’ll ask you before each change.`;

const COUPONS_REPLY = `In \`total\`, before the sum is rounded. If there is a gift card too, the order matters. For a cart of €100, a 10% coupon and a €20 gift card:

| First | Then | To pay |
|---|---|---:|
| coupon | gift card | €70 |
| gift card | coupon | €72 |

So I’d take the coupon off first, which is also better for the customer.`;

/** The worktree of the first session. */
export const WORKTREE = { taskId: 'demo-delivery', baseRef: 'main' };

export const codeSessions = (projectId: string, project: string, worktree: string): DemoSession[] => [
  session(
    {
      id: WORKTREE.taskId,
      baseRef: WORKTREE.baseRef,
      title: 'Free delivery from €50',
      scope: 'code',
      projectId,
      cwd: worktree,
      isWorktree: true,
    },
    {
      minutesAgo: 25,
      prompt: 'Parcels cost €4.90 now. And make delivery free from €50.',
      thought:
        'Both rules belong to src/delivery.ts. I’ll put the limit next to the rates, where people will look for it.',
      calls: [
        { name: 'read', args: { path: DELIVERY.path }, output: DELIVERY.text, seconds: 1 },
        change(DELIVERY.path, DELIVERY.text, FREE_DELIVERY),
        change('src/delivery.test.ts', '', DELIVERY_TEST),
        {
          name: 'bash',
          args: { command: 'npx vitest run' },
          output: ' ✓ src/delivery.test.ts (1 test)\n\n Tests  1 passed (1)',
          seconds: 2,
        },
      ],
      reply: DELIVERY_REPLY,
    },
  ),
  session(
    { id: 'demo-order', title: 'Coupons and gift cards', scope: 'code', projectId, cwd: project },
    {
      minutesAgo: 1500,
      prompt: 'Where would coupons be taken off?',
      thought: 'A coupon is a percentage and a gift card is a fixed amount, so their order changes the total.',
      reply: COUPONS_REPLY,
    },
  ),
  session(
    { id: 'demo-cents', title: 'Why prices are in cents', scope: 'code', projectId, cwd: project, archived: true },
    {
      minutesAgo: 30_000,
      prompt: 'Why are all prices in cents?',
      thought: 'The notes say that they are, but not why.',
      reply: 'Because €0.10 can’t be stored exactly, so a long sum of euros may be a cent off. Whole cents never are.',
    },
  ),
];
