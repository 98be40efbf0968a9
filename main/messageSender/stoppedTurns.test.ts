// What happens to a turn that the user stops, to its prompt, and to the steers that are waiting for it.
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PENDING_THROTTLE_MS } from '@/main/sessionProvider/client/sessionUpdates';
import {
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
} from '@/shared/acp/vendor';
import { gateIn } from '@/test/doubles/harness/gate';
import type { Step } from '@/test/doubles/harness/steps';
import { heldTurn, useMessagingFixture } from './testing/messagingFixture';

const fixture = useMessagingFixture();
const { home, script, send, eventsOf, when, spoken, stored, storedTexts, received, whenStarting } = fixture;

describe('a stop', () => {
  it('immediately ends a send whose agent is still starting, and no prompt is delivered', async () => {
    const gate = gateIn(home());
    script({ startGate: gate.file });
    const sent = send('Too late');
    await whenStarting();
    await fixture.sender.abortSession(fixture.session.id);
    expect(await sent).toBe('aborted');
    expect(received('initialize')).toEqual([]);
    expect(fixture.events.filter(({ type }) => type !== 'cliStatus').map(({ type }) => type)).toEqual([
      'streamStart',
      'agentDone',
    ]);
    expect(eventsOf('agentDone')[0]).toMatchObject({ aborted: true });
    expect(storedTexts()).toEqual([]);

    gate.open();
    expect(await send('Next')).toBe('delivered');
    expect(received('session/prompt')).toHaveLength(1);
  });

  it('leaves the session that was being started to the next prompt', async () => {
    // The session's record receives the agent's session id too late.
    vi.spyOn(fixture.store, 'updateSessionId').mockReturnValueOnce(new Promise(() => {}));
    const gate = gateIn(home());
    script({ methods: { 'session/new': { gate: gate.file } } });
    const sent = send('Not this');
    await expect.poll(() => received('session/new')).toHaveLength(1);
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
    gate.open();
    await expect.poll(() => fixture.handler.getSessionState(fixture.session.id)).not.toBeNull();
    expect(await send('But this')).toBe('delivered');
    expect(received('session/new')).toHaveLength(1);
    expect(stored().acpSessionId).toBe(fixture.handler.getSessionState(fixture.session.id)?.acpSessionId);
  });

  it('does not delay a restart any longer than the start that it has stopped', async () => {
    const { restartGate } = fixture.handler;
    const gate = gateIn(home());
    script({ methods: { 'session/new': { gate: gate.file } } });
    const sent = send('Not this');
    await expect.poll(() => received('session/new')).toHaveLength(1);
    restartGate.setPendingRestart();
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
    expect(restartGate.getRestartGeneration()).toBe(0);
    gate.open();
    await expect.poll(() => restartGate.getRestartGeneration()).toBe(1);
  });

  it('takes effect even while the end of the turn waits for a restart, so that no queued prompt follows', async () => {
    vi.spyOn(fixture.handler.restartGate, 'maybeFirePendingRestart').mockImplementation(() =>
      fixture.sender.abortSession(fixture.session.id),
    );
    expect(await send('Hello')).toBe('delivered');
    expect(eventsOf('agentDone')).toMatchObject([{ aborted: true }]);
  });

  it('applies to a prompt that waits for the end of a failed turn', async () => {
    let stopped: Promise<unknown> | undefined;
    fixture.onEvent = ({ type }) => {
      if (type === 'error')
        stopped ??= Promise.all([send('Not this'), fixture.sender.abortSession(fixture.session.id)]);
    };
    await send('/script [{"stop":"refusal"}]');
    expect(await stopped).toEqual(['aborted', undefined]);
    expect(received('session/prompt')).toHaveLength(1);
  });

  it('also ends the open requests if the turn ends while the stop waits for a steer', async () => {
    const gate = gateIn(home());
    const options = [{ optionId: 'once', name: 'Allow once', kind: 'allow_once' }];
    const asks: Step[] = [
      { request: 'session/request_permission', params: { toolCall: { toolCallId: 't' }, options } },
      { ask: 'Go on?', properties: { confirm: { type: 'boolean' } } },
    ];
    const sent = send(heldTurn(gate, { together: [...asks, { stop: 'end_turn' }] }));
    await when('streamToken');
    vi.spyOn(fixture.sender.steers, 'awaitSteersSettled').mockImplementation(async () => {
      gate.open();
      await sent;
    });
    await fixture.sender.abortSession(fixture.session.id);
    expect([eventsOf('requestApproval'), eventsOf('elicitationRequest')]).toMatchObject([[{}], [{}]]);
    expect(fixture.sender.getPendingApprovalMessages()).toEqual([]);
    expect(fixture.sender.getPendingElicitationMessages(fixture.session.id)).toEqual([]);
  });

  it('does not return a steer again that the agent has already dropped', async () => {
    const sent = send('/script slow 30');
    await when('streamToken');
    await Promise.all([
      fixture.sender.steers.send(fixture.session.id, 'Dropped'),
      fixture.sender.steers.send(fixture.session.id, 'Waiting'),
    ]);
    const notice = { sessionId: stored().acpSessionId, steering: ['Dropped'], followUp: [], reason: 'busy' };
    fixture.acpCallbacks.onExtNotification('', EXT_QUEUE_DROPPED_NOTIFICATION, notice);
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
    expect(eventsOf('steerQueueDropped')[0]).toMatchObject({ steering: ['Dropped'] });
    expect(eventsOf('streamCancelling')).toMatchObject([{ steerPrompts: ['Waiting'] }]);
  });

  it('returns the waiting steers if the turn ends while the stop waits for another steer', async () => {
    script({ methods: { '_vexel/steering': { result: { status: 'injected' } } } });
    const gate = gateIn(home());
    const sent = send(heldTurn(gate));
    await when('streamToken');
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    vi.spyOn(fixture.sender.steers, 'awaitSteersSettled').mockImplementation(async () => {
      gate.open();
      await sent;
    });
    await fixture.sender.abortSession(fixture.session.id);
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
  });

  it.each([
    ['is returned if the agent has discarded it with the stopped turn', { status: 'injected' }, [['Left']], []],
    ['is not returned if the agent uses it in this turn', undefined, [], ['Left']],
  ])('a steer that is confirmed only during the next turn %s', async (_, result, returned, used) => {
    const [late, held] = [gateIn(home()), gateIn(home())];
    script({ methods: { '_vexel/steering': { gate: late.file, ...(result && { result }) } } });
    const stopped = send(heldTurn(held));
    await when('streamToken');
    const steered = fixture.sender.steers.send(fixture.session.id, 'Left');
    await fixture.sender.abortSession(fixture.session.id);
    await stopped;
    const next = send(heldTurn(held));
    await expect.poll(() => received('session/prompt')).toHaveLength(2);
    late.open();
    await steered;
    held.open();
    await next;
    expect(eventsOf('steerQueueDropped').map(({ steering }) => steering)).toEqual(returned);
    expect(eventsOf('steerAcknowledged').map(({ text }) => text)).toEqual(used);
  });

  it('returns a steer that the agent accepts only while it stops, and keeps it out of the next turn', async () => {
    const [late, end] = [gateIn(home()), gateIn(home())];
    script({ methods: { '_vexel/steering': { gate: late.file } } });
    const stopped = send(`/script ignore cancel ${end.file}`);
    await expect.poll(() => received('session/prompt')).toHaveLength(1);
    const steered = fixture.sender.steers.send(fixture.session.id, 'Left');
    await fixture.sender.abortSession(fixture.session.id);
    await expect.poll(() => received('session/cancel')).toHaveLength(1);
    late.open();
    expect(await steered).toEqual({ status: 'injected' });
    end.open();
    await stopped;
    await send('Next');
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
    expect(eventsOf('steerAcknowledged')).toEqual([]);
  });

  it('makes the agent forget a steer that it accepts only after its own work was stopped', async () => {
    const late = gateIn(home());
    script({ methods: { '_vexel/steering': { gate: late.file, result: { status: 'injected' } } } });
    await send('Hello');
    const params = { sessionId: stored().acpSessionId };
    fixture.acpCallbacks.onExtNotification('', EXT_BACKGROUND_RUN_START_NOTIFICATION, params);
    const steered = fixture.sender.steers.send(fixture.session.id, 'Left');
    await fixture.sender.abortSession(fixture.session.id);
    late.open();
    await steered;
    expect(eventsOf('steerQueueDropped')).toMatchObject([{ steering: ['Left'] }]);
    await expect.poll(() => received('session/cancel')).toHaveLength(2);
  });

  it('keeps the reply so far, and returns the steers that the agent has not picked up', async () => {
    const sent = send('/script slow 30');
    await when('streamToken', 2);
    await Promise.all([
      fixture.sender.steers.send(fixture.session.id, 'Left'),
      fixture.sender.steers.send(fixture.session.id, 'No, right'),
    ]);
    await Promise.all([
      fixture.sender.abortSession(fixture.session.id),
      fixture.sender.abortSession(fixture.session.id),
    ]);
    expect(await sent).toBe('delivered');
    expect(eventsOf('streamCancelling')).toEqual([
      {
        type: 'streamCancelling',
        sessionId: fixture.session.id,
        steerPrompt: 'Left\nNo, right',
        steerPrompts: ['Left', 'No, right'],
      },
    ]);
    expect(eventsOf('agentDone')).toEqual([
      { type: 'agentDone', sessionId: fixture.session.id, aborted: true, stopReason: 'cancelled' },
    ]);
    expect(storedTexts()).toEqual(['user: /script slow 30', `assistant: ${spoken()}`]);
    expect(stored()).toMatchObject({ status: 'review', needsInput: false });
  });
});

describe('a steer that waits for the agent', () => {
  const acceptsAll = { methods: { '_vexel/steering': { result: { status: 'injected' } } } };
  const echo: Step = { update: { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'Left' } } };
  const notify = (method: string, fields = {}) =>
    fixture.acpCallbacks.onExtNotification('', method, { sessionId: stored().acpSessionId, ...fields });
  const notifyDropped = () =>
    notify(EXT_QUEUE_DROPPED_NOTIFICATION, { steering: ['Left'], followUp: [], reason: 'cancel' });
  const returned = () => eventsOf('steerQueueDropped').flatMap(({ steering }) => steering);

  it.each<[string, Step]>([
    ['fails', { fail: 'Overloaded' }],
    ['ends without it', { stop: 'end_turn' }],
  ])('returns when the turn %s, and is not used in the next one', async (_how, end) => {
    const gate = gateIn(home());
    const sent = send(heldTurn(gate, end));
    await when('streamToken');
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    gate.open();
    await sent;
    await send('/script steer 1');
    expect(returned()).toEqual(['Left']);
    expect(eventsOf('steerAcknowledged')).toEqual([]);
    expect(stored()).not.toHaveProperty('waitingSteers');
  });

  it('stays if the agent continues by itself, and becomes a part of the conversation when it is used there', async () => {
    const [end, use] = [gateIn(home()), gateIn(home())];
    const work: Step[] = [{ notify: EXT_BACKGROUND_RUN_START_NOTIFICATION }, { gate: use.file }, echo];
    script(acceptsAll);
    const sent = send(heldTurn(end, { together: [work, { stop: 'end_turn' }] }));
    await when('streamToken');
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    end.open();
    await sent;
    expect(stored().waitingSteers).toEqual(['Left']);
    use.open();
    await when('steerAcknowledged');
    notify(EXT_BACKGROUND_RUN_END_NOTIFICATION);
    await when('agentDone', 2);
    await expect.poll(() => storedTexts().at(-1)).toBe('user: Left');
    expect([returned(), stored().waitingSteers]).toEqual([[], undefined]);
  });

  it('returns only once if the agent drops it, during its own work or after a stop', async () => {
    script(acceptsAll);
    await send('Hello');
    notify(EXT_BACKGROUND_RUN_START_NOTIFICATION);
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    notifyDropped();
    notify(EXT_BACKGROUND_RUN_END_NOTIFICATION);
    await when('agentDone', 2);
    expect(returned()).toEqual(['Left']);
    // Otherwise, it would return again after a restart.
    await fixture.store.whenWritten();
    expect(stored()).not.toHaveProperty('waitingSteers');

    const sent = send(heldTurn(gateIn(home())));
    await expect.poll(() => received('session/prompt')).toHaveLength(2);
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    await fixture.sender.abortSession(fixture.session.id);
    notifyDropped();
    await sent;
    expect(returned()).toEqual(['Left']);
    expect(eventsOf('streamCancelling')).toMatchObject([{ steerPrompts: ['Left'] }]);
    expect(storedTexts()).not.toContain('user: Left');
  });

  it('does not keep the agent from asking a question in its own work once it has returned', async () => {
    const [end, ask] = [gateIn(home()), gateIn(home())];
    const work: Step[] = [{ gate: ask.file }, { ask: 'Go on?', properties: { confirm: { type: 'boolean' } } }];
    const sent = send(heldTurn(end, { together: [work, { fail: 'Overloaded' }] }));
    await when('streamToken');
    await fixture.sender.steers.send(fixture.session.id, 'Left');
    end.open();
    await sent;
    await expect.poll(() => received('session/cancel')).toHaveLength(1);
    ask.open();
    await when('elicitationRequest');
  });

  it('returns when the session is opened after the application has crashed', async () => {
    const { id } = fixture.session;
    await fixture.store.update(id, { waitingSteers: ['Left'] });
    const opened = (await fixture.store.get(id))!;
    // The second one comes from a page that was reloaded.
    for (let time = 0; time < 2; time++) fixture.sender.steers.recover(opened);
    expect(returned()).toEqual(['Left']);
    await fixture.store.whenWritten();
    expect(stored()).not.toHaveProperty('waitingSteers');
  });
});

it('does not show background work of the agent as a new tool call after the stop', async () => {
  const gate = gateIn(home());
  await send(`/script background ${gate.file}`);
  const sent = send(heldTurn(gateIn(home())));
  await when('streamStart', 2);
  await fixture.sender.abortSession(fixture.session.id);
  await sent;
  gate.open();
  await when('agentDone', 3);
  const [{ toolCallId } = {}, ...others] = eventsOf('toolCall');
  expect(others).toEqual([]);
  expect(eventsOf('toolCallUpdate').at(-1)).toMatchObject({ toolCallId, status: 'completed' });
});

it('does not cancel the next turn if the stopped one has already ended', async () => {
  const [first, second] = [gateIn(home()), gateIn(home())];
  const sent = send(heldTurn(first));
  await when('streamToken');
  // Delays the stop until the next turn is running.
  vi.spyOn(fixture.sender.steers, 'awaitSteersSettled').mockImplementationOnce(async () => {
    await expect.poll(() => received('session/prompt')).toHaveLength(2);
  });
  const stopped = fixture.sender.abortSession(fixture.session.id);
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
])(
  'never returns a steer that the agent picked up before it confirmed the request, when the turn %s',
  async (_, rest) => {
    const [echoed, answered] = [gateIn(home()), gateIn(home())];
    script({ methods: { '_vexel/steering': { gate: answered.file, result: { status: 'injected' } } } });
    const echo = { sessionUpdate: 'user_message_chunk', content: { type: 'text', text: 'Left' } };
    const sent = send(heldTurn(echoed, { update: echo }, ...rest));
    await when('streamToken');
    const steered = fixture.sender.steers.send(fixture.session.id, 'Left');
    echoed.open();
    await when('steerAcknowledged');
    if (rest.length === 0) await sent;
    answered.open();
    await steered;
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
    expect(eventsOf('steerQueueDropped')).toEqual([]);
    expect(eventsOf('streamCancelling').flatMap(({ steerPrompts = [] }) => steerPrompts)).toEqual([]);
  },
);

describe('a tool call whose input is still streaming', () => {
  const call = { sessionUpdate: 'tool_call', toolCallId: 't', title: 'Write', kind: 'edit', status: 'pending' };
  const more = { sessionUpdate: 'tool_call_update', toolCallId: 't', status: 'pending' };
  // The application throttles such updates, so the last one arrives late.
  const writing: Step[] = [{ update: call }, { update: more }, { update: more }, { update: more }];
  const laterSteps = () => vi.advanceTimersByTime(PENDING_THROTTLE_MS);

  beforeEach(() => void vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'], shouldAdvanceTime: true }));
  afterEach(() => void vi.useRealTimers());

  it('begins no new turn when an unprompted one is stopped', async () => {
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
    await fixture.sender.abortSession(fixture.session.id);
    end.open();
    await expect.poll(() => eventsOf('usageUpdate').at(-1)?.used).toBe(7);
    laterSteps();
    expect(fixture.sender.streamingSessionIds).toEqual([]);
    expect(fixture.events.findLast(({ type }) => type !== 'usageUpdate')).toMatchObject({ type: 'agentDone' });
  });

  it('is not updated after its turn was stopped', async () => {
    const sent = send(`/script ${JSON.stringify([...writing, 'hang'])}`);
    await when('toolCallUpdate');
    await fixture.sender.abortSession(fixture.session.id);
    await sent;
    laterSteps();
    expect(fixture.events.at(-1)).toMatchObject({ type: 'agentDone' });
  });
});
