// Scenes in which something goes wrong.
import { ACP_AUTH_ERROR_CODE } from '@/shared/acp/protocol';
import { TURN_ERROR_CLASSIFICATION } from '@/shared/acp/sessionLog';
import { passGate } from '../gate';
import { ignoreSigterm } from '../process';
import { RpcError } from '../rpc';
import { tokens } from '../texts';
import { Turn, TurnEnd } from '../turn';
import { number, type Scenes } from './scene';

export const trouble: Scenes = {
  'cancel late updates': {
    about: 'Talks until you stop it, and for another second after that',
    lastWords: 'these words still come.',
    play: async (turn) => {
      try {
        await turn.stream(tokens(1000), 60_000);
      } finally {
        const last = new Turn(turn.agent, turn.session, []);
        void last
          .say('But I was not quite finished yet, and these words still come.', 100)
          .then(() => last.finishReply('aborted'));
      }
    },
  },
  'ignore cancel': {
    about: 'Only stops five seconds after you have stopped it, or when a gate opens: `ignore cancel [gate]`',
    lastWords: '',
    play: async (turn, [gate]) => {
      await turn.wait(600_000).catch(() => {});
      await (gate ? passGate(gate) : new Promise((done) => setTimeout(done, 5000)));
      throw new TurnEnd('cancelled');
    },
  },
  hang: { about: 'Says nothing until you stop it', lastWords: '', play: (turn) => turn.wait(2 ** 30) },
  'break off': {
    about: 'Breaks off its reply, which is then missing from the log',
    play: async (turn) => {
      await turn.say('This sentence has a beginning, and then');
      turn.loseReply();
      turn.finishReply('error', 'The model has hung up');
      throw new RpcError(-32603, 'The model has hung up');
    },
  },
  die: {
    about: 'Exits in the middle of a reply: `die [exit status]`',
    play: async (turn, [status]) => {
      await turn.say('This sentence has a beginning, and then');
      await turn.agent.peer.flushed();
      process.exit(number(status, 1));
    },
  },
  'ignore sigterm': {
    about: 'Keeps talking, and from then on only exits on SIGKILL',
    lastWords: '',
    play: async (turn) => {
      ignoreSigterm();
      await turn.stream(tokens(400), 120_000);
    },
  },
  refuse: { about: 'Refuses the request', play: () => Promise.reject(new TurnEnd('refusal')) },
  fail: {
    about: 'Fails: `fail [kind]`, for example with rate_limit, provider_5xx or auth',
    play: async (turn, [kind = 'provider_error']) => {
      await turn.say('Let me see.');
      if (kind === 'auth') throw new RpcError(ACP_AUTH_ERROR_CODE, 'The sign-in has expired');
      const message = `The model did not answer (${kind})`;
      const retryAtMs = kind === 'rate_limit' ? Date.now() + 60_000 : undefined;
      turn.finishReply('error', message);
      turn.session.log.custom(TURN_ERROR_CLASSIFICATION, { reason: kind, retryAtMs, rawMessage: message });
      throw new RpcError(-32603, message, { kind, retryAtMs, httpStatusCode: kind === 'rate_limit' ? 429 : 500 });
    },
  },
  strange: {
    about: 'Sends unknown updates, notifications and requests',
    play: async (turn) => {
      turn.update({ sessionUpdate: 'weather_update', sky: 'clear' });
      turn.vendor('_vexel/never_heard_of', { answer: 42 });
      const answer = await turn.request('_vexel/unheard_of_request', { id: 'strange-1' }).then(JSON.stringify, String);
      await turn.say(`The answer was ${answer}`);
    },
  },
};
