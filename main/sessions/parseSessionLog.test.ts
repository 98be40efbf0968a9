import { describe, expect, it } from 'vitest';
import { AUTO_MODEL_REF, MULTI_MODEL_ID } from '@/shared/constants/models';
import { emptyParsedSession, parseSessionJsonl } from './parseSessionLog';

const START = Date.UTC(2025, 0, 1);

/** A log with one second between the lines; `at` moves a line to another second. */
function parse(...lines: ({ at?: number; type: string } & Record<string, unknown>)[]) {
  // `at` is taken out here so that it never reaches the log. The line is spread last, so a line
  // with its own `timestamp` would replace the computed one.
  const text = lines.map(({ at, ...line }, index) =>
    JSON.stringify({ timestamp: new Date(START + (at ?? index) * 1000).toISOString(), ...line }),
  );
  return parseSessionJsonl(text.join('\n'));
}
/**
 * `fields` go into the inner message, such as `isError` or a message's own time, while `line` sets
 * properties of the log line around it, such as `id` and `parentId`.
 */
const message = (role: string, content: unknown[], fields: object = {}, line: object = {}) => ({
  type: 'message',
  message: { role, content, ...fields },
  ...line,
});
const text = (value: string) => ({ type: 'text', text: value });
const call = (id: string, name = 'bash') => ({ type: 'toolCall', id, name, arguments: { id } });
const thinking = (value: string) => ({ type: 'thinking', thinking: value });
const user = (value: string) => message('user', [text(value)]);
const result = (toolCallId: string, fields: object = {}, line: object = {}) =>
  message('toolResult', [text(`out ${toolCallId}`)], { toolCallId, toolName: 'bash', ...fields }, line);
const custom = (customType: string, data: unknown, line: object = {}) => ({
  type: 'custom',
  customType,
  data,
  ...line,
});
/**
 * A tool message shows its call id, output and success, so a call that was given an empty failed
 * result reads `loaded-0-t2::false`. Other entries show their role and content, with null as an
 * empty string.
 */
const shapes = ({ messages }: ReturnType<typeof parse>) =>
  messages.map((entry) =>
    entry.role === 'tool'
      ? `${entry.tool_call_id}:${entry.content}:${entry.success}`
      : `${entry.role}:${entry.content ?? ''}`,
  );

it('returns an empty result for an empty or broken text', () => {
  // The four pieces are a blank line, broken JSON, valid JSON that isn't an object, and an empty
  // last line. None of them may throw or leave a trace in the result.
  expect(parseSessionJsonl(' \n{"type":\n[]\n')).toEqual(emptyParsedSession());
});

it("reads the session's properties, and keeps the order of the lines if the clock was put back", () => {
  const parsed = parse(
    { type: 'session', id: 's', cwd: '/app' },
    { ...user('first'), at: 9 },
    { ...user('second'), at: 5 },
    { type: 'session_info', name: 'Title' },
    { type: 'session_info', name: '' },
    custom('permission_mode', { mode: 'plan' }),
    custom('permission_mode', { mode: 'anything' }),
  );
  // Sorting by time would put "second" (second 5) before "first" (second 9).
  expect(shapes(parsed)).toEqual(['user:first', 'user:second']);
  // The empty title and the unknown mode leave the earlier values in place. `updatedAt` comes from
  // the last message in line order, so it is second 5 and not the later second 9, and the lines
  // that aren't messages don't move it.
  expect(parsed).toMatchObject({
    title: 'Title',
    cwd: '/app',
    permissionMode: 'plan',
    createdAt: '2025-01-01T00:00:00.000Z',
    updatedAt: '2025-01-01T00:00:05.000Z',
  });
});

describe('tool calls', () => {
  // The fifth line comes after the second turn, but its parent is `r`, itself a child of reply
  // `a`, so it must be matched to the first `t1`. The last result fits no call and keeps its
  // logged id.
  it('with the same id in two turns keep their own results, and unanswered ones fail', () => {
    const parsed = parse(
      message('assistant', [call('t1'), call('t2')], {}, { id: 'a' }),
      result('t1', {}, { id: 'r', parentId: 'a' }),
      message('assistant', [call('t1')], {}, { id: 'b' }),
      result('t1', { isError: true }, { parentId: 'b' }),
      result('t1', {}, { parentId: 'r' }),
      result('unknown'),
    );
    // `t2` never gets a result, so a failed one is inserted directly after its reply, ahead of the
    // real result of `t1`.
    expect(shapes(parsed)).toEqual([
      'assistant:',
      'loaded-0-t2::false',
      'loaded-0-t1:out t1:true',
      'assistant:',
      'loaded-1-t1:out t1:false',
      'loaded-0-t1:out t1:true',
      'unknown:out unknown:true',
    ]);
    // The first `t1` is measured up to its last result, from second 0 to second 4. The second runs
    // from second 2 to second 3.
    expect([...parsed.toolCallDurations]).toEqual([
      ['loaded-0-t1', 4000],
      ['loaded-1-t1', 1000],
    ]);
  });

  it('keep their results if the agent counts its calls anew in each turn', () => {
    // Each line has the previous one as its parent, so only the first of two results directly follows its reply.
    let count = 0;
    // `id` is evaluated before `parentId`, so the first line gets `l1` with the parent `l0`, which
    // no line has.
    const linked = (line: { type: string }) => ({ ...line, id: `l${++count}`, parentId: `l${count - 1}` });
    const pair = (name?: string) => linked(message('assistant', [call('c0', name), call('c1', name)]));
    const turns = (link: (line: { type: string }) => { type: string }) => [
      pair(),
      link(result('c1')),
      link(result('c0', { details: { handoff: true } })),
      pair('subagent'),
      link(custom('vexel-subagent-record', { id: 's', status: 'running', toolCallId: 'c1' })),
      link(result('c0', { isError: true, details: { handoff: true } })),
      link(result('c1')),
      pair(),
      link(result('c0')),
      link(custom('vexel-subagent-record', { id: 's', status: 'completed', toolCallId: 'c1' })),
      link(custom('bash-background-settle', { toolCallId: 'c0' })),
    ];
    // The second run leaves the lines between the replies without ids and parents, so their order
    // alone has to lead to the same calls.
    for (const lines of [turns(linked), turns((line) => line)]) {
      const parsed = parse(...lines);
      expect(shapes(parsed).filter((shape) => shape.startsWith('loaded'))).toEqual([
        'loaded-0-c1:out c1:true',
        'loaded-0-c0:out c0:true',
        'loaded-1-c0:out c0:false',
        'loaded-1-c1:out c1:true',
        'loaded-2-c1::false',
        'loaded-2-c0:out c0:true',
      ]);
      expect(Object.fromEntries(parsed.toolCallDurations)).toEqual({
        'loaded-0-c1': 1000,
        'loaded-0-c0': 2000,
        'loaded-1-c0': 2000,
        'loaded-1-c1': 3000,
        'loaded-2-c0': 1000,
      });
      // The closing record comes after the third turn has used `c1` again. It still belongs to the
      // second turn, because the subagent was running for that call.
      expect(parsed.messages.find(({ role }) => role === 'subagent')).toMatchObject({
        subagent: { status: 'completed', toolCallId: 'loaded-1-c1' },
      });
      // `c0` was handed off in the first two turns but not in the third, so the settle belongs to
      // the latest call that was handed off, not to the latest call.
      expect([...parsed.backgroundSettles.keys()]).toEqual(['loaded-1-c0']);
    }
  });

  // The messages carry their own timestamps, which take precedence over the times of their lines.
  // `y` is answered after 800 ms although its line comes after that of `x`, so both thoughts last
  // 800 ms.
  it('follow the thoughts of their reply, which last until the first result', () => {
    const parsed = parse(
      message(
        'assistant',
        [thinking('Thinking: one'), call('x'), thinking('two'), text('Now'), text('go'), call('y')],
        { timestamp: START, model: 'auto' },
        { id: 'a' },
      ),
      result('x', { timestamp: START + 2000 }),
      result('y', { timestamp: START + 800 }),
      { type: 'model_change', provider: 'p', modelId: 'm' },
    );
    // Thoughts become tool messages ahead of their reply, without the "Thinking:" heading, and the
    // separate text blocks are joined by a line break.
    expect(shapes(parsed).slice(0, 3)).toEqual(['think-a-0:one:true', 'think-a-1:two:true', 'assistant:Now\ngo']);
    expect(parsed.messages[2]).toMatchObject({
      messageId: 'a',
      requestedModelId: AUTO_MODEL_REF,
      tool_calls: [
        { id: 'think-a-0' },
        { id: 'think-a-1' },
        { id: 'loaded-0-x', args: { id: 'x' } },
        { id: 'loaded-0-y' },
      ],
    });
    expect(Object.fromEntries(parsed.toolCallDurations)).toEqual({
      'loaded-0-x': 2000,
      'loaded-0-y': 800,
      'think-a-0': 800,
      'think-a-1': 800,
    });
    // Five messages precede the change: two thoughts, the reply and two results.
    expect(parsed.modelHistory).toEqual([{ messageIndex: 5, modelId: 'p/m' }]);
  });
});

// The first rating finds no reply yet. The reply that only calls a tool doesn't replace "yes" as
// the target, the second rating of that turn is too late, and the prompt clears the target before
// the last one.
it('applies only the first rating to the last reply with text in the same turn', () => {
  const rating = (sentiment: string) => custom('feedback-summary', { sentiment });
  const { messages } = parse(
    rating('negative'),
    message('assistant', [text('yes')]),
    message('assistant', [call('x')]),
    rating('positive'),
    rating('negative'),
    user('next'),
    rating('negative'),
  );
  expect(
    messages.map((entry) => ('feedback' in entry ? entry.feedback?.sentiment : undefined)).filter(Boolean),
  ).toEqual(['positive']);
});

it('records each change of the model at its position', () => {
  const change = (modelId: string, line: object = {}) => ({ type: 'model_change', provider: 'p', modelId, ...line });
  const { modelHistory } = parse(
    change('a'),
    change('a'),
    user('x'),
    custom('multi_model_enabled', true),
    change('b'),
    custom('multi_model_enabled', false, { parentId: 'c' }),
    change('b', { id: 'c' }),
    { type: 'model_change' },
  );
  // Repeating `p/a` adds nothing, and neither does the change without a provider and model. The
  // first change to `b` happens while several models are enabled, so it is recorded as the shared
  // id. Both later entries have index 1 because one message precedes them.
  expect(modelHistory).toEqual([
    { messageIndex: 0, modelId: 'p/a' },
    { messageIndex: 1, modelId: MULTI_MODEL_ID },
    { messageIndex: 1, modelId: 'p/b' },
  ]);
});

it('keeps the other entries in place, and a subagent with its latest state where it started', () => {
  // `toolCallId` is the logged id, which the parser has to replace with the one used in the
  // messages.
  const subagent = (status: string, fields: object = {}) =>
    custom('vexel-subagent-record', { id: 's1', status, toolCallId: 't1', startedAt: START, ...fields });
  const { messages, backgroundSettles } = parse(
    user('go'),
    message('assistant', [call('t1', 'Agent')]),
    subagent('queued'),
    custom('vexel_routed_model_resolution', { requestedId: 'auto', provider: 'q', modelId: 'n' }),
    custom('vexel-artifacts', { artifacts: [{ path: '/tmp/a b.png' }, { name: 'no path' }, 7] }),
    { type: 'compaction', id: 'c', tokensBefore: 9 },
    result('t1', { details: { handoff: true } }),
    subagent('success', { completedAt: new Date(START + 500).toISOString() }),
    custom('bash-background-settle', { toolCallId: 't1', isError: true }),
  );
  // The subagent stays at index 2, where it was queued, but shows its later state: "success" reads
  // as completed, and the times 500 ms apart give the duration. Artifacts without a path are
  // dropped.
  expect(messages.slice(2, 6)).toMatchObject([
    { type: 'subagent', subagent: { type: 'Agent', status: 'completed', toolCallId: 'loaded-0-t1', durationMs: 500 } },
    { type: 'routing-decision', requestedModelId: AUTO_MODEL_REF, routedModelId: 'q/n' },
    { type: 'artifact', artifact: { uri: 'file:///tmp/a%20b.png', name: 'a b.png' } },
    { type: 'compaction', id: 'c', tokensBefore: 9 },
  ]);
  // The seventh message is the result of `t1`. The second subagent record must not add an entry of
  // its own.
  expect(messages).toHaveLength(7);
  expect([...backgroundSettles]).toEqual([['loaded-0-t1', { isError: true }]]);
});

describe('the failure of the last turn', () => {
  const failed = (data: object) => custom('vexel_error_classification', data);
  const reply = (errorMessage?: string) => message('assistant', [], { errorMessage });
  it.each([
    [
      'has the text of the reply that it ended',
      [user('x'), reply('Too many requests'), failed({ reason: 'rate_limit', retryAtMs: 5 })],
      { text: 'Too many requests', kind: 'rate_limit', retryAtMs: 5 },
    ],
    [
      'ignores messages about a retry',
      [reply('old'), user('x'), failed({ reason: 'auth' }), reply(' Retrying (1)'), reply('Gone')],
      { text: 'Gone' },
    ],
    [
      'does not search more than three lines away',
      [reply('old'), result('a'), result('b'), result('c'), failed({ rawMessage: '{"error": {"message": "inner"}}' })],
      { text: 'inner' },
    ],
    [
      'shows an unknown envelope as it is',
      [failed({ reason: 'new_kind', rawMessage: '{"oops": 1}' })],
      { text: '{"oops": 1}' },
    ],
    ['is cleared by another prompt', [reply('x'), failed({ rawMessage: 'x' }), user('again')], undefined],
    ['needs a text', [failed({ reason: 'rate_limit' })], undefined],
  ])('%s', (_name, lines, expected) => {
    const occurredAt = expect.any(String) as string;
    // `toEqual` treats a property that is undefined like a missing one, so `{ text: 'Gone' }` also
    // demands that the kind "auth" wasn't carried over. Cases without an expected error stay
    // undefined.
    expect(parse(...lines).turnError).toEqual(expected && { ...expected, occurredAt });
  });
});

it('takes the todos from the last successful call for the whole session', () => {
  const todos = (content: unknown, fields: object = {}, kind = 'global') =>
    result('t', {
      toolName: 'update_todos',
      details: { schemaVersion: 1, scope: { kind }, todos: [{ content, status: 'pending' }] },
      ...fields,
    });
  // Searching from the end, the parser passes over the subagent's own list, the one whose content
  // is a number and the failed call, and stops at "current".
  expect(
    parse(todos('old'), todos('current'), todos('failed', { isError: true }), todos(5), todos('own', {}, 'subagent'))
      .todos,
  ).toEqual([{ content: 'current', status: 'pending' }]);
});
