// Conversations in the agent's own logs, which the search reads.
import { join } from 'node:path';
import { encodeCwdDir } from '@/main/sessions/harnessLog';
import { daysAgo } from './demoOldSessions';

export interface LoggedConversation {
  id: string;
  title: string;
  /** Missing if the log has lost its first line. */
  cwd?: string;
  updatedAt: string;
  /** Prompts and replies alternate. */
  messages: string[];
}

/** This text is far up in its conversation and contains a line break. */
const LAMP_ORDER = `The lamp of the old lighthouse burns whale oil
no longer: order paraffin for the winter.`;

const inventory = Array.from({ length: 1000 }, (_, index) => [
  `What is on shelf ${index + 1}?`,
  index === 40 ? LAMP_ORDER : `Rope, ${((index * 7919) % 90) + 10} metres of it, and a box of brass screws.`,
]).flat();

/** Conversations that the user had with the agent before the application existed. Only the search finds them. */
export const earlierConversations = (home: string): LoggedConversation[] => [
  {
    id: 'demo-lighthouse',
    title: 'Inventory of the lighthouse',
    cwd: home,
    updatedAt: daysAgo(40),
    messages: inventory,
  },
  {
    id: 'demo-travels',
    title: 'Where to go in spring',
    cwd: home,
    updatedAt: daysAgo(6),
    messages: [
      'Three cities for a slow week in April, please.',
      // The accents are separate characters.
      'İstanbul for the ferries, 東京都 for the gardens, and Lie\u0301ge for a cafe\u0301 by the river.',
      'And how do I get there without a plane?',
      'Take the night train to the first and the last. The one in between takes a ship and a lot of patience.',
    ],
  },
  {
    id: 'demo-rounding',
    title: 'A cent is missing',
    cwd: join(home, 'shop'),
    updatedAt: daysAgo(2),
    messages: [
      'The total is a cent short when a cart holds three of the same. Why?',
      'Each price is rounded before they are added up. Let `f(x)` add first and round once, as the old C++ code did.',
    ],
  },
  {
    id: 'demo-headless',
    title: 'A log without its beginning',
    updatedAt: daysAgo(90),
    messages: ['Where is the spare key of the boathouse?', 'Under the third flower pot, as ever.'],
  },
];

/** `name` is the file's path in the folder of all logs. */
export function logOf({ id, title, cwd, updatedAt, messages }: LoggedConversation): { name: string; text: string } {
  const lines = [
    ...(cwd ? [{ type: 'session', id, cwd }] : []),
    { type: 'session_info', id: 'title', name: title },
    ...messages.map((text, index) => ({
      type: 'message',
      id: `entry-${index}`,
      message: { role: index % 2 === 0 ? 'user' : 'assistant', content: [{ type: 'text', text }] },
    })),
  ];
  const texts = lines.map((line, index) => {
    const time = Date.parse(updatedAt) - (lines.length - index) * 1000;
    return JSON.stringify({ ...line, timestamp: new Date(time).toISOString() });
  });
  // Simulates an agent that was killed while it wrote a line.
  texts.splice(-1, 0, '{"type":"message","id":"cut off');
  return { name: join(encodeCwdDir(cwd ?? '/lost'), `demo_${id}.jsonl`), text: `${texts.join('\n')}\n` };
}
