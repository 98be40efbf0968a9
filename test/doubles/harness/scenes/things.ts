// Scenes with todo lists, files and pictures.
import { createHash } from 'node:crypto';
import { mkdirSync, writeFileSync } from 'node:fs';
import { tmpdir, userInfo } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import { VEXEL_ARTIFACTS } from '@/shared/acp/sessionLog';
import type { Params } from '../rpc';
import type { Turn } from '../turn';
import type { Scenes } from './scene';

/** A picture of 64 × 64 pixels. */
const BLUE_SQUARE =
  'iVBORw0KGgoAAAANSUhEUgAAAEAAAABACAIAAAAlC+aJAAAAT0lEQVR42u3PQQkAAAgEsMtpEsMaxgi+hcEKLNXzWgQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQEBAQELgsPZuGHjb4z1AAAAABJRU5ErkJggg==';

const todo = (content: string, status: string, id: number) => ({ id, content, status });

async function setTodos(turn: Turn, name: string, input: Params, todos: Params[]): Promise<void> {
  const details = { schemaVersion: 1, scope: { kind: 'global' }, todos };
  await turn.tool({ name, kind: 'other', input }, async () => {
    await turn.wait(150);
    return { text: `${todos.length} tasks`, details };
  });
}

function describeBlock(block: Params): string {
  const { type, text, data, mimeType, uri } = block;
  if (type === 'text') return `text of ${String(text).length} characters`;
  if (type === 'image') {
    const bytes = Buffer.from(String(data), 'base64');
    return `${String(mimeType)} of ${bytes.length} bytes, sha256 ${createHash('sha256').update(bytes).digest('hex').slice(0, 12)}`;
  }
  return `${String(type)} ${String(uri ?? '')}`;
}

export const things: Scenes = {
  todos: {
    about: 'Works through a to-do list',
    play: async (turn) => {
      const texts = ['Read the loader', "Check the user's values", 'Write a test'];
      const list = texts.map((content, index) => todo(content, 'pending', index + 1));
      await setTodos(turn, 'create_todos', { todos: list }, list);
      for (const [index, content] of texts.entries()) {
        for (const status of ['in_progress', 'completed']) {
          list[index] = todo(content, status, index + 1);
          await setTodos(turn, 'mark_todo', { id: index + 1, content, status }, list);
          await turn.wait(400);
        }
      }
      await turn.say('All three are done.');
    },
  },
  plan: {
    about: "Shows a plan in the protocol's own format",
    play: async (turn) => {
      turn.update({
        sessionUpdate: SESSION_UPDATE.plan,
        entries: [
          { content: 'Look', priority: 'high', status: 'completed' },
          { content: 'Leap', priority: 'medium', status: 'pending' },
        ],
      });
      await turn.say('That is the plan.');
    },
  },
  image: {
    about: 'Creates a picture and shows it',
    play: async (turn) => {
      // Each user of the machine needs a separate folder.
      const path = join(tmpdir(), `scripted-agent-${userInfo().username}`, 'square.png');
      mkdirSync(join(path, '..'), { recursive: true });
      writeFileSync(path, Buffer.from(BLUE_SQUARE, 'base64'));
      await turn.say('Here is the picture.');
      const content = {
        type: 'resource_link',
        uri: pathToFileURL(path).href,
        name: 'square.png',
        mimeType: 'image/png',
      };
      turn.update({ sessionUpdate: SESSION_UPDATE.agentMessageChunk, content });
      turn.finishReply('stop');
      turn.session.log.custom(VEXEL_ARTIFACTS, { artifacts: [{ path, name: 'square.png', mimeType: 'image/png' }] });
    },
  },
  attachments: {
    about: 'Lists the contents of the prompt',
    play: (turn) => turn.say(turn.prompt.map((block) => `- ${describeBlock(block)}\n`).join('')),
  },
};
