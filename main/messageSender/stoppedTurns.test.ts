// What becomes of a turn that the user stops, of its prompt, and of the steers that wait for it.
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PENDING_THROTTLE_MS } from '@/main/sessionProvider/client/sessionUpdates';
import {
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
} from '@/shared/acp/vendor';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Step } from '@/test/doubles/harness/steps';
import { heldTurn, useMessageRoad } from './testing/messageRoad';

const road = useMessageRoad();
const { home, script, send, eventsOf, when, spoken, stored, storedTexts, received } = road;

describe('a stop', () => {
  it('ends a send whose harness is still starting at once, and no prompt gets there', async () => {
    const gate = gateIn(home());
    script({ startGate: gate.file });
    const sent = send('Too late');
    await expect.poll(() => storedTexts()).toHaveLength(1);
    await road.sender.abortSession(road.session.id);
    expect(await sent).toBe('aborted');
    expect(received('initialize')).toEqual([]);
    expect(road.events.filter(({ type }) => type !== 'cliStatus').map(({ type }) => type)).toEqual([
      'streamStart',
      'agentDone',
    ]);
    expect(eventsOf('agentDone')[0]).toMatchObject({ aborted: true });
    expect(storedTexts()).toEqual([]);

    gate.open();
    expect(await send('Next')).toBe('delivered');
    expect(received('session/prompt')).toHaveLength(1);
  });

  it('leaves the session that was being bound to the next prompt', async () => {
    // The record learns of it too late.
    vi.spyOn(road.sessions, 'persistSessionId').mockReturnValueOnce(new Promise(() => {}));
    const gate = gateIn(home());
    script({ methods: { 'session/new': { gate: gate.file } } });
    const sent = send('Not this');
    await expect.poll(() => received('session/new')).toHaveLength(1);
    await road.sender.abortSession(road.session.id);
    await sent;
    gate.open();
    await expect.poll(() => road.handler.getSessionState(road.session.id)).not.toBeNull();
    expect(await send('But this')).toBe('delivered');
    expect(received('session/new')).toHaveLength(1);
    expect(stored().acpSessionId).toBe(road.handler.getSessionState(road.session.id)?.acpSessionId);
  });

  it('counts while the end of the turn waits for a restart, so that no queued prompt follows', async () => {
    vi.spyOn(road.handler, 'maybeFirePendingRestart').mockImplementation(() =>
      road.sender.abortSession(road.session.id),
    );
    expect(await send('Hello')).toBe('delivered');
    expect(eventsOf('agentDone')).toMatchObject([{ aborted: true }]);
  });

  it('does not hand back again a steer that the harness has dropped', async () => {
    const sent = send('/script slow 30');
    await when('streamToken');
    await Promise.all([road.handler.steer(road.session.id, 'Dropped'), road.handler.steer(road.session.id, 'Waiting')]);
    const notice = { sessionId: stored().acpSessionId, steering: ['Dropped'], followUp: [], reason: 'busy' };
    road.acpCallbacks.onExtNotification('', EXT_QUEUE_DROPPED_NOTIFICATION, notice);
    await road.sender.abortSession(road.session.id);
    await sent;
    expect(eventsOf('steerQueueDropped')[0]).toMatchObject({ steering: ['Dropped'] });
    expect(eventsOf('streamCancelling')).toMatchObject([{ steerPrompts: ['Waiting'] }]);
  });

  it('hands the waiting steers back when the turn ends while it waits for another', async () => {
    script({ methods: { '_vexel/steering': { result: { status: 'injected' } } } });
    const gate = gateIn(home());
    const sent = send(heldTurn(gate));
    await when('streamToken');
    await road.handler.steer(road.session.id, 'Left');
    vi.spyOn(road.handler, 'awaitSteersSettled').mockImplementation(async () => {
      gate.open();
      await sent;
    });
    await road.sender.abortSession(road.session.id);
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
  });

  it('keeps what was said, and hands back the steers that the agent has not taken up', async () => {
    const sent = send('/script slow 30');
    await when('streamToken', 2);
    await Promise.all([road.handler.steer(road.session.id, 'Left'), road.handler.steer(road.session.id, 'No, right')]);
    await Promise.all([road.sender.abortSession(road.session.id), road.sender.abortSession(road.session.id)]);
    expect(await sent).toBe('delivered');
    expect(eventsOf('streamCancelling')).toEqual([
      {
        type: 'streamCancelling',
        sessionId: road.session.id,
        steerPrompt: 'Left\nNo, right',
        steerPrompts: ['Left', 'No, right'],
      },
    ]);
    expect(eventsOf('agentDone')).toEqual([
      { type: 'agentDone', sessionId: road.session.id, aborted: true, stopReason: 'cancelled' },
    ]);
    expect(storedTexts()).toEqual(['user: /script slow 30', `assistant: ${spoken()}`]);
    expect(stored()).toMatchObject({ status: 'review', needsInput: false });
  });
});

it('does not take over what the agent does by itself after the stop', async () => {
  const gate = gateIn(home());
  await send(`/script background ${gate.file}`);
  const sent = send(heldTurn(gateIn(home())));
  await when('streamStart', 2);
  await road.sender.abortSession(road.session.id);
  await sent;
  gate.open();
  await when('agentDone', 3);
  const [{ toolCallId } = {}, ...others] = eventsOf('toolCall');
  expect(others).toEqual([]);
  expect(eventsOf('toolCallUpdate').at(-1)).toMatchObject({ toolCallId, status: 'completed' });
});

it('leaves the next turn alone when the stopped one has ended by itself', async () => {
  const [first, second] = [gateIn(home()), gateIn(home())];
  const sent = send(heldTurn(first));
  await when('streamToken');
  // The stop waits for a steer until the next turn runs.
  vi.spyOn(road.handler, 'awaitSteersSettled').mockImplementationOnce(async () => {
    await expect.poll(() => received('session/prompt')).toHaveLength(2);
  });
  const stopped = road.sender.abortSession(road.session.id);
  first.open();
  await sent;
  const next = send(heldTurn(second));
  await stopped;
  second.open();
  await next;
  expect(eventsOf('agentDone').map(({ stopReason }) => stopReason)).toEqual(['end_turn', 'end_turn']);
  expect(received('session/cancel')).toEqual([]);
});

it.each<[string, Step[]]>([
  ['is stopped', ['hang']],
  ['ends before the answer', []],
])('never hands back a steer that the agent took up before the harness answered, when the turn %s', async (_, rest) => {
  const [echoed, answered] = [gateIn(home()), gateIn(home())];
  script({ methods: { '_vexel/steering': { gate: answered.file, result: { status: 'injected' } } } });
  const echo = { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'Left' } };
  const sent = send(heldTurn(echoed, { update: echo }, ...rest));
  await when('streamToken');
  const steered = road.handler.steer(road.session.id, 'Left');
  echoed.open();
  await when('steerAcknowledged');
  if (rest.length === 0) await sent;
  answered.open();
  await steered;
  await road.sender.abortSession(road.session.id);
  await sent;
  expect(eventsOf('steerQueueDropped')).toEqual([]);
  expect(eventsOf('streamCancelling').flatMap(({ steerPrompts = [] }) => steerPrompts)).toEqual([]);
});

describe('a tool call that is being written', () => {
  const call = { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Write', kind: 'edit', status: 'pending' };
  const more = { sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'pending' };
  // The application holds the last one back for a moment.
  const writing: Step[] = [{ update: call }, { update: more }, { update: more }, { update: more }];
  const laterSteps = () => vi.advanceTimersByTime(PENDING_THROTTLE_MS);

  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true }));
  afterEach(() => void vi.useRealTimers());

  it("begins no new run when the agent's own run is stopped", async () => {
    const [begin, end] = [gateIn(home()), gateIn(home())];
    const run: Step[] = [
      { gate: begin.file },
      { notify: EXT_BACKGROUND_RUN_START_NOTIFICATION },
      ...writing,
      { gate: end.file },
      { update: more },
      { notify: EXT_BACKGROUND_RUN_END_NOTIFICATION, params: { stopReason: 'cancelled' } },
      { update: { sessionUpdate: 'usage_update', used: 7, size: 10 } },
    ];
    await send(`/script ${JSON.stringify([{ together: [run, { stop: 'end_turn' }] }])}`);
    begin.open();
    await when('toolCallUpdate');
    await road.sender.abortSession(road.session.id);
    end.open();
    await expect.poll(() => eventsOf('usageUpdate').at(-1)?.used).toBe(7);
    laterSteps();
    expect(road.sender.streamingSessionIds).toEqual([]);
    expect(road.events.findLast(({ type }) => type !== 'usageUpdate')).toMatchObject({ type: 'agentDone' });
  });

  it('does not go on after its turn was stopped', async () => {
    const sent = send(`/script ${JSON.stringify([...writing, 'hang'])}`);
    await when('toolCallUpdate');
    await road.sender.abortSession(road.session.id);
    await sent;
    laterSteps();
    expect(road.events.at(-1)).toMatchObject({ type: 'agentDone' });
  });
});
