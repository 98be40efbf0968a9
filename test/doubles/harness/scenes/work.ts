// Scenes with longer work: steers, subagents, background commands, the context and the model.
import { MODEL_OPTION_ID, PERMISSION_MODE_OPTION_ID } from '@/shared/acp/configOptions';
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import { BASH_BACKGROUND_SETTLE, ROUTED_MODEL_RESOLUTION } from '@/shared/acp/sessionLog';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_BACKGROUND_RUN_END_NOTIFICATION,
  EXT_BACKGROUND_RUN_START_NOTIFICATION,
  EXT_QUEUE_DROPPED_NOTIFICATION,
  EXT_ROUTED_MODEL_NOTIFICATION,
} from '@/shared/acp/vendor';
import { passGate } from '../gate';
import { Turn, type ToolCall } from '../turn';
import { compact } from '../vendorRequests';
import { number, type Scenes } from './scene';
import { subagentFlood, subagents } from './subagents';

/** Starts work without a prompt. */
function beginRun(turn: Turn, reason: string | undefined, scene: (run: Turn) => Promise<void>): void {
  const run = new Turn(turn.agent, turn.session, []);
  run.vendor(EXT_BACKGROUND_RUN_START_NOTIFICATION, reason ? { reason } : {});
  // An unprompted turn that fails just ends, without an error message.
  void turn.agent
    .play(run, scene)
    .catch(() => 'end_turn')
    .then((stopReason) => run.vendor(EXT_BACKGROUND_RUN_END_NOTIFICATION, { stopReason }));
}

/** Waits until the session's turn has ended, because the agent may only start an unprompted one after that. */
async function afterTurn(turn: Turn, ms: number, gate?: string): Promise<void> {
  if (gate) await passGate(gate);
  do await new Promise((done) => setTimeout(done, ms));
  while (turn.session.turn);
}

/** Starts a command that lasts a few seconds or until a gate opens. Returns a function that reports its end. */
async function handOff(turn: Turn, end: string): Promise<() => Promise<void>> {
  const seconds = Number(end);
  const gate = Number.isNaN(seconds) ? end : undefined;
  const command = gate ? `wait-for ${gate}` : `sleep ${seconds}`;
  let handed: ToolCall | undefined;
  await turn.tool(
    { name: 'bash', kind: 'execute', title: command, input: { command, run_in_background: true } },
    (call) => {
      handed = call;
      return { background: true, text: 'Runs in the background', details: { handoff: true } };
    },
  );
  return async () => {
    await afterTurn(turn, gate ? 20 : seconds * 1000, gate);
    handed?.progress({
      status: 'completed',
      content: [{ type: 'content', content: { type: 'text', text: 'done' } }],
    });
    turn.session.log.custom(BASH_BACKGROUND_SETTLE, { toolCallId: handed?.id, isError: false });
    beginRun(turn, 'background-task-complete', (run) => run.say('The command in the background is done.'));
  };
}

export const work: Scenes = {
  steer: {
    about: 'Works in short steps, and picks up steers after each of them: `steer [steps]`',
    briefly: '1',
    play: async (turn, [steps]) => {
      for (let index = 1; index <= number(steps, 6); index += 1) {
        await turn.say(`Step ${index}. `);
        await turn.wait(1000);
        await turn.answerSteers();
      }
    },
  },
  'drop steers': {
    about: 'Discards all steers for three seconds',
    play: async (turn) => {
      await turn.say('I am busy for three seconds.');
      await turn.wait(3000);
      turn.vendor(EXT_QUEUE_DROPPED_NOTIFICATION, {
        steering: turn.session.steers.splice(0),
        followUp: [],
        reason: 'busy',
      });
    },
  },
  subagent: { about: 'Starts two subagents, one of which asks for permission', play: subagents },
  'subagent flood': {
    about: 'Starts a subagent that streams thousands of small tokens: `subagent flood [tokens] [seconds]`',
    briefly: '200 0',
    play: (turn, [count, seconds]) => subagentFlood(turn, number(count, 20_000), number(seconds, 10)),
  },
  background: {
    about:
      'Runs commands in the background, ends the turn, and continues whenever one has finished: `background [seconds or gate …]`',
    briefly: '$GATE',
    play: async (turn, ends) => {
      const followUps = [];
      for (const end of ends.length > 0 ? ends : ['4']) followUps.push(await handOff(turn, end));
      await turn.say('I’ll tell you when it’s done.');
      for (const followUp of followUps) void followUp();
    },
  },
  'background wait': {
    about: 'Waits for background commands',
    play: async (turn) => {
      await turn.tool({ name: 'bash_control', kind: 'other', input: { action: 'wait' } }, async (call) => {
        call.progress({
          status: 'in_progress',
          _meta: { bashControlWait: { commands: [{ command: 'npm test', startedAt: new Date().toISOString() }] } },
        });
        await turn.wait(3000);
        return { text: 'npm test has ended' };
      });
    },
  },
  wake: {
    about: 'Ends the turn, and later continues by itself: `wake [seconds] [gate]`',
    briefly: '0 $GATE',
    play: async (turn, [seconds, gate]) => {
      await turn.say('I will be back.');
      void afterTurn(turn, number(seconds, 2) * 1000, gate).then(() =>
        beginRun(turn, undefined, (run) => run.say('Here I am again, without being asked.')),
      );
    },
  },
  compact: {
    about: 'Compacts the conversation in the middle of a turn',
    play: async (turn) => {
      await turn.say('This is getting long.\n\n');
      // A compaction happens between two replies.
      turn.finishReply('stop');
      await compact(turn.agent, turn.session, 'threshold', 1500);
      await turn.say('Now there is room again.');
    },
  },
  retry: {
    about: 'Retries a request to the model',
    play: async (turn) => {
      turn.vendor(EXT_AGENT_ACTIVITY_NOTIFICATION, {
        kind: 'auto_retry_start',
        attempt: 1,
        maxAttempts: 3,
        delayMs: 2000,
        errorMessage: 'The model is overloaded',
      });
      await turn.wait(2000);
      turn.vendor(EXT_AGENT_ACTIVITY_NOTIFICATION, { kind: 'auto_retry_end', success: true, attempt: 1 });
      await turn.say('The second try worked.');
    },
  },
  'routed model': {
    about: 'Replies with a model that the router has chosen',
    play: async (turn) => {
      const [requestedModelId, routedModelId] = [turn.session.model, 'vexel-dev/heron-3-large'];
      turn.vendor(EXT_ROUTED_MODEL_NOTIFICATION, { requestedModelId, routedModelId });
      turn.session.log.custom(ROUTED_MODEL_RESOLUTION, {
        requestedId: requestedModelId.split('/').pop(),
        provider: 'vexel-dev',
        modelId: 'heron-3-large',
      });
      await turn.say('A larger model is answering this one.');
    },
  },
  'choose model': {
    about: 'Switches to another model by itself',
    play: async (turn) => {
      const model = 'vexel-dev/heron-3-large';
      await turn.tool({ name: 'set_model', kind: 'other', input: { model } }, () => {
        turn.session.setOption(MODEL_OPTION_ID, model);
        return { text: `The model is now ${model}` };
      });
      await turn.say('A larger model is better at this.');
    },
  },
  mode: {
    about: 'Changes the permission mode by itself: `mode <default|plan|auto|yolo>`',
    play: async (turn, [mode = 'plan']) => {
      turn.session.setOption(PERMISSION_MODE_OPTION_ID, mode);
      turn.update({ sessionUpdate: SESSION_UPDATE.configOption, configOptions: turn.session.configOptions() });
      await turn.say(`The mode is now ${mode}.`);
    },
  },
  title: {
    about: 'Gives the conversation a title: `title <text>`',
    play: async (turn, args) => {
      turn.session.rename(args.join(' ') || 'A better title');
      turn.update({ sessionUpdate: SESSION_UPDATE.sessionInfo, title: turn.session.title });
    },
  },
  state: {
    about: "Shows the session's settings as JSON",
    play: (turn) => {
      const { model, mode, cwd, setup } = turn.session;
      return turn.say(
        `\`\`\`json\n${JSON.stringify({ model, mode, thinking: turn.session.thinking(), cwd, pid: process.pid, ...setup }, null, 2)}\n\`\`\`\n`,
        0,
      );
    },
  },
  env: {
    about: 'Shows the value of an environment variable: `env <name>`',
    play: (turn, [name = 'PATH']) => turn.say(`${name}=${process.env[name] ?? ''}`, 0),
  },
};
