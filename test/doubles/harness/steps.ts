// Scenes composed as data, by a test or in a prompt. Each step is one record with one of these verbs, or a
// scene's line, such as "tools" or "long 2000".
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import type { Params } from './rpc';
import { TurnEnd, type ToolResult, type ToolUse, type Turn } from './turn';
import { findScene } from './scenarios';

export type Step =
  | string
  | { say: string; delayMs?: number }
  | { think: string }
  | { wait: number }
  /** Goes on when the test has opened this gate. */
  | { gate: string }
  /** A tool call that takes some time, or lasts until a gate is open, and has this result. */
  | { tool: ToolUse & { result?: ToolResult; ms?: number; gate?: string } }
  | { run: string }
  | { terminal: string }
  | { read: string }
  | { write: string; text: string }
  | { ask: string; properties: Params }
  /** Steps that run side by side. */
  | { together: Step[] }
  /** A raw update of this session, or of the one it names. */
  | { update: Params; sessionId?: string }
  | { notify: string; params?: Params }
  | { request: string; params?: Params }
  | { stop: 'end_turn' | 'max_tokens' | 'max_turn_requests' | 'refusal' }
  | { exit: number };

export async function playStep(turn: Turn, step: Step): Promise<void> {
  if (typeof step === 'string') await findScene(step)(turn);
  else if ('say' in step) await turn.say(step.say, step.delayMs);
  else if ('think' in step) await turn.think(step.think);
  else if ('wait' in step) await turn.wait(step.wait);
  else if ('gate' in step) await turn.pass(step.gate);
  else if ('tool' in step) {
    const { result = {}, ms = 0, gate, ...use } = step.tool;
    await turn.tool(use, async () => {
      await (gate ? turn.pass(gate) : turn.wait(ms));
      return result;
    });
  } else if ('run' in step) await turn.run(step.run);
  else if ('terminal' in step) await turn.terminal(step.terminal);
  else if ('read' in step) await turn.read(step.read);
  else if ('write' in step) await turn.write(step.write, step.text);
  else if ('ask' in step)
    await turn.say(`The answer was ${JSON.stringify((await turn.ask(step.ask, step.properties)) ?? null)}.`);
  else if ('together' in step) await Promise.all(step.together.map((one) => playStep(turn, one)));
  else if ('update' in step)
    turn.agent.update(step.sessionId ?? turn.session.id, { sessionUpdate: SESSION_UPDATE.plan, ...step.update });
  else if ('notify' in step) turn.vendor(step.notify, step.params);
  else if ('request' in step)
    await turn.say(`\`${JSON.stringify(await turn.request(step.request, step.params).catch(String))}\``);
  else if ('stop' in step) throw new TurnEnd(step.stop);
  else if ('exit' in step) {
    await turn.agent.peer.flushed();
    process.exit(step.exit);
  } else throw new Error(`unknown step: ${JSON.stringify(step)}`);
}

export async function playSteps(turn: Turn, steps: Step[]): Promise<void> {
  for (const step of steps) await playStep(turn, step);
}
