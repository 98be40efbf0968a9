// Conversations that the user had with the agent before the application existed. Only the search finds them.
import { join } from 'node:path';

const HOUR_MS = 3_600_000;

/** This text is far up in its conversation and contains a line break. */
const LAMP_ORDER = `The lamp of the old lighthouse burns whale oil
no longer: order paraffin for the winter.`;

const inventory = Array.from({ length: 1000 }, (_, index) => [
  `What stands on shelf ${index + 1}?`,
  index === 40 ? LAMP_ORDER : `Rope, ${((index * 7919) % 90) + 10} metres of it, and a box of brass screws.`,
]).flat();

const conversations = (home) => [
  {
    id: 'demo-lighthouse',
    title: 'Inventory of the lighthouse',
    cwd: home,
    daysAgo: 40,
    messages: inventory,
  },
  {
    id: 'demo-travels',
    title: 'Where to go in spring',
    cwd: home,
    daysAgo: 6,
    messages: [
      'Three cities for a slow week in April, please.',
      // The accents are separate characters.
      'İstanbul for the ferries, 東京都 for the gardens, and Lie\u0301ge for a cafe\u0301 by the river.',
      'And how do I get there without a plane?',
      'To the first and the last by night train. The one in between wants a ship and much patience.',
    ],
  },
  {
    id: 'demo-rounding',
    title: 'A cent is missing',
    cwd: join(home, 'shop'),
    daysAgo: 2,
    messages: [
      'The total is a cent short when a cart holds three of the same. Why?',
      'Each price is rounded before they are added up. Let `f(x)` add first and round once, as the old C++ code did.',
    ],
  },
  {
    id: 'demo-headless',
    title: 'A log without its beginning',
    daysAgo: 90,
    messages: ['Where is the spare key of the boathouse?', 'Under the third flower pot, as ever.'],
  },
];

/** Returns the names and texts of the log files. */
export function demoLogs(home) {
  return conversations(home).map(({ id, title, cwd, daysAgo, messages }) => {
    const end = Date.now() - daysAgo * 24 * HOUR_MS;
    const lines = [
      ...(cwd ? [{ type: 'session', id, cwd }] : []),
      { type: 'session_info', id: 'title', name: title },
      ...messages.map((text, index) => ({
        type: 'message',
        id: `entry-${index}`,
        message: { role: index % 2 === 0 ? 'user' : 'assistant', content: [{ type: 'text', text }] },
      })),
    ];
    const texts = lines.map((line, index) =>
      JSON.stringify({ ...line, timestamp: new Date(end - (lines.length - index) * 1000).toISOString() }),
    );
    // Simulates an agent that was killed while it wrote a line.
    texts.splice(-1, 0, '{"type":"message","id":"cut off');
    const folder = `--${(cwd ?? '/lost').replace(/^[\\/]/, '').replace(/[\\/:]/g, '-')}--`;
    return { name: join(folder, `demo_${id}.jsonl`), text: `${texts.join('\n')}\n` };
  });
}
