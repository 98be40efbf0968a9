// Subagents: separate sessions, announced under the session that started them.
import { randomUUID } from 'node:crypto';
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import { SUBAGENT_RECORD_TYPE, VEXEL_SUBAGENT_SESSION_EVENT } from '@/shared/acp/sessionLog';
import { Session } from '../session';
import { tokens } from '../texts';
import { Turn, TurnEnd } from '../turn';

/** Plays a scene in a child session and reports its result. */
export async function runChild(parent: Turn, title: string, scene: (child: Turn) => Promise<void>): Promise<void> {
  const { agent, session } = parent;
  const child = new Session(randomUUID(), session.cwd, session.setup);
  child.mode = session.mode;
  child.allowed = session.allowed;
  child.log.custom(VEXEL_SUBAGENT_SESSION_EVENT, { parentSessionId: session.id });
  const turn = new Turn(agent, child, []);
  parent.signal.addEventListener('abort', () => turn.cancel(), { once: true });
  const startedAt = Date.now();

  const prompt = `${title}, please.`;
  const input = { subagent_type: 'explorer', title, description: title, prompt };
  await parent.tool({ name: 'subagent', kind: 'other', title: 'Agent', input }, async (call) => {
    const announce = (state: object) => {
      if (agent.clientSupports('subagents'))
        parent.update({ sessionUpdate: SESSION_UPDATE.subagent, sessionId: child.id, title, cwd: child.cwd, state });
    };
    const record = (status: string) =>
      session.log.custom(SUBAGENT_RECORD_TYPE, {
        id: child.id,
        type: 'explorer',
        description: title,
        status,
        toolCallId: call.id,
        startedAt,
        sessionFile: child.log.path,
        ...(status !== 'running' && { completedAt: Date.now() }),
      });
    // A client that doesn't support subagents sees an ordinary tool call.
    const link = agent.clientSupports('subagents') ? [{ type: 'session', sessionId: child.id }] : [];
    announce({ state: 'running' });
    record('running');
    call.progress({ status: 'in_progress', content: link });
    try {
      agent.sessions.set(child.id, child);
      const content = [{ type: 'text', text: prompt }];
      const messageId = child.log.append('message', { message: { role: 'user', content, timestamp: startedAt } });
      const ends = { senderSessionId: session.id, recipientSessionId: child.id };
      turn.update({ sessionUpdate: SESSION_UPDATE.sessionMessage, messageId, ...ends, content });
      const stopReason = await agent.play(turn, scene);
      announce({ state: 'idle', stopReason });
      record(stopReason === 'cancelled' ? 'aborted' : 'completed');
      if (stopReason === 'cancelled') throw new TurnEnd('cancelled');
    } finally {
      agent.sessions.delete(child.id);
    }
    return { text: `${title}: done`, content: link };
  });
}

export async function subagents(turn: Turn): Promise<void> {
  await turn.say('I’ll send two subagents ahead.\n\n');
  await Promise.all([
    runChild(turn, 'Find the loader', async (child) => {
      await child.think('It must be somewhere in src.');
      await child.tool(
        { name: 'grep', kind: 'search', title: 'Search loadConfig', input: { pattern: 'loadConfig', path: 'src' } },
        async () => {
          await child.wait(1500);
          return { text: 'src/config.ts:1: export async function loadConfig' };
        },
      );
      await child.say('The loader is in `src/config.ts`.');
    }),
    runChild(turn, 'Count the files', async (child) => {
      await child.say('I’ll count the files.\n\n');
      await child.run('ls | wc -l', turn.agent.clientSupports('subagents') ? 'always' : false);
      await child.say('The files are counted.');
    }),
  ]);
  await turn.say('Both are back: the loader is found, and the files are counted.');
}

export const subagentFlood = (turn: Turn, count: number, seconds: number): Promise<void> =>
  runChild(turn, 'Count', (child) => child.stream(tokens(count), seconds * 1000));

export async function askingSubagents(turn: Turn): Promise<void> {
  let areCounted = false;
  let name: unknown;
  await Promise.all([
    runChild(turn, 'Count the files', async (child) => {
      areCounted = !(await child.run('ls | wc -l', 'always')).failed;
    }),
    runChild(turn, 'Name the module', async (child) => {
      name = await child.ask('What should it be called?', { name: { type: 'string', description: 'a short name' } });
    }),
  ]);
  await turn.say(`The files are ${areCounted ? '' : 'not '}counted, and the name is ${JSON.stringify(name ?? null)}.`);
}
