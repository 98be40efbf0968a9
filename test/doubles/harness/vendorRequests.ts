// The scripted agent's responses to vendor requests, except those about sign-ins and trust.
import type { ImportSelection } from '@/shared/acp/results';
import { FEEDBACK_SUMMARY } from '@/shared/acp/sessionLog';
import {
  EXT_AGENT_ACTIVITY_NOTIFICATION,
  EXT_AUTH_STATUS_METHOD,
  EXT_COMPACT_ABORT_METHOD,
  EXT_COMPACT_METHOD,
  EXT_FEEDBACK_METHOD,
  EXT_GET_MODEL_THINKING_METHOD,
  EXT_IMPORT_APPLY_METHOD,
  EXT_IMPORT_DISCOVER_METHOD,
  EXT_LIST_RESOURCES_METHOD,
  EXT_MEMORY_STATUS_METHOD,
  EXT_PROBE_MCP_SERVER_METHOD,
  EXT_SET_MEMORY_ENABLED_METHOD,
  EXT_SET_MODEL_THINKING_METHOD,
  EXT_SET_SESSION_TITLE_METHOD,
  EXT_STEERING_METHOD,
} from '@/shared/acp/vendor';
import { passGate } from './gate';
import { applyImports, discoverImports } from './imports';
import { asParams, INVALID_PARAMS, RpcError, type Params } from './rpc';
import { readScript } from './script';
import type { Session } from './session';
import type { ScriptedAgent } from './turn';

const text = (value: unknown, name: string): string => {
  if (typeof value !== 'string' || !value) throw new RpcError(INVALID_PARAMS, `${name} is missing`);
  return value;
};

/** Compacts the context and returns how that ended. Fails if a compaction is already running. */
export async function compact(agent: ScriptedAgent, session: Session, reason: string, ms = 600): Promise<Params> {
  if (session.compaction) return { status: 'failed', errorMessage: 'A compaction is running already' };
  const { gate, errorMessage } = readScript().compaction ?? {};
  const activity = (fields: Params) =>
    agent.peer.notify(EXT_AGENT_ACTIVITY_NOTIFICATION, { sessionId: session.id, ...fields });
  activity({ kind: 'compaction_start', reason });
  const status = await new Promise<string>((settle) => {
    session.compaction = { settle };
    const finish = () => settle(errorMessage ? 'failed' : 'completed');
    if (gate) void passGate(gate).then(finish);
    else setTimeout(finish, ms);
  });
  session.compaction = undefined;
  if (status === 'completed') {
    const tokensBefore = session.used;
    session.used = Math.ceil(tokensBefore / 8);
    const firstKeptEntryId = session.log.append('compaction', { tokensBefore });
    activity({
      kind: 'compaction_end',
      reason,
      result: { summary: 'What was decided so far.', tokensBefore, firstKeptEntryId },
    });
    agent.update(session.id, { sessionUpdate: 'usage_update', used: session.used, size: session.size });
  } else if (status === 'failed') {
    activity({ kind: 'compaction_end', reason, errorMessage });
    return { status, errorMessage };
  } else {
    activity({ kind: 'compaction_end', reason, aborted: true });
  }
  return { status };
}

const MEMORY_RESOURCE = {
  id: 'extensions.memory',
  kind: 'extension',
  label: 'Auto-memory',
  enabled: true,
  defaultEnabled: true,
};

export const vendorRequests = (agent: ScriptedAgent): Record<string, (params: Params) => unknown> => ({
  ...agent.account.requests,
  [EXT_AUTH_STATUS_METHOD]: () => ({ authenticated: agent.account.signedIn }),

  [EXT_STEERING_METHOD]: (params) => {
    const session = agent.session(params);
    if (!session.turn) return { status: 'noActiveTurn' };
    session.steers.push(text(params.prompt, 'prompt'));
    return { status: 'injected' };
  },

  [EXT_COMPACT_METHOD]: (params) => compact(agent, agent.session(params), 'manual', 2000),
  [EXT_COMPACT_ABORT_METHOD]: (params) => {
    const { compaction } = agent.session(params);
    compaction?.settle('cancelled');
    return { status: compaction ? 'aborted' : 'notCompacting' };
  },

  [EXT_SET_SESSION_TITLE_METHOD]: (params) => agent.session(params).rename(text(params.title, 'title')),
  [EXT_FEEDBACK_METHOD]: (params) => {
    const { sentiment, reason } = params;
    if (sentiment !== 'positive' && sentiment !== 'negative')
      throw new RpcError(INVALID_PARAMS, 'sentiment is missing');
    agent.session(params).log.custom(FEEDBACK_SUMMARY, { sentiment, ...(reason !== undefined && { reason }) });
    return { status: 'recorded' };
  },

  [EXT_GET_MODEL_THINKING_METHOD]: (params) => ({ configOptions: agent.session(params).configOptions() }),
  [EXT_SET_MODEL_THINKING_METHOD]: (params) => {
    const session = agent.session(params);
    session.setThinking(params.modelId, params.value);
    return { configOptions: session.configOptions() };
  },

  [EXT_MEMORY_STATUS_METHOD]: (params) => {
    const { memory } = agent.session(params);
    return { featureEnabled: true, sessionOverride: memory, sessionActive: memory ?? true, stores: [] };
  },
  [EXT_SET_MEMORY_ENABLED_METHOD]: (params) => {
    const session = agent.session(params);
    session.memory = params.enabled === true;
    return { sessionId: session.id, enabled: session.memory };
  },
  [EXT_LIST_RESOURCES_METHOD]: () => ({ resources: [MEMORY_RESOURCE] }),

  [EXT_PROBE_MCP_SERVER_METHOD]: ({ server, serverName, skipAuth }) =>
    agent.mcp.probe(text(serverName, 'serverName'), asParams(server), skipAuth !== true),

  [EXT_IMPORT_DISCOVER_METHOD]: discoverImports,
  [EXT_IMPORT_APPLY_METHOD]: ({ skills, mcpServers }) => applyImports({ skills, mcpServers } as ImportSelection),
});
