// Scenes that use the tools of MCP servers, both those in mcp.json and those that the client provides for the session.
import { asParams, type Params } from '../rpc';
import type { Turn } from '../turn';
import type { Scenes } from './scene';

function callTool(turn: Turn, server: string, tool: string, input: Params) {
  const { mcp } = turn.agent;
  return turn.tool({ name: `${server}_${tool}`, kind: 'other', input }, () =>
    mcp.call(server, turn.session.setup.mcpServers, tool, input),
  );
}

export const mcp: Scenes = {
  mcp: {
    about: 'Calls a tool of an MCP server: `mcp <server> <tool> [JSON]`',
    play: async (turn, [server = '', tool = '', ...json]) => {
      const { failed } = await callTool(turn, server, tool, asParams(JSON.parse(json.join(' ') || '{}')));
      await turn.say(failed ? 'The tool failed.' : 'The tool has answered.');
    },
  },
  'mcp list': {
    about: 'Lists the tools of an MCP server: `mcp list <server>`',
    play: async (turn, [server = '']) => {
      const { text = '' } = await turn.tool({ name: 'mcp', kind: 'other', title: `Tools of ${server}` }, () =>
        turn.agent.mcp.listTools(server, turn.session.setup.mcpServers),
      );
      await turn.say(text.replace(/^./gm, '- $&') || 'It has none.');
    },
  },
  'schedule task': {
    about: 'Schedules a daily task that first runs in a minute',
    play: async (turn) => {
      const next = new Date(Date.now() + 60_000);
      const time = [next.getHours(), next.getMinutes()].map((part) => String(part).padStart(2, '0')).join(':');
      const { failed, text = '' } = await callTool(turn, 'tavrin', 'tavrin_create_scheduled_task', {
        name: 'Harbour briefing',
        instructions: 'Brief me on the harbour.',
        schedule: { frequency: 'daily', time },
      });
      // The last line is machine-readable.
      const recap = text.split('\n').slice(0, -1);
      await turn.say(failed ? text : recap.map((line) => `- ${line}\n`).join(''));
    },
  },
};
