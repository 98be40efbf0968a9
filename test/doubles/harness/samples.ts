// One valid message of every type that an agent sends or logs, with every field that the application reads. `$SESSION`
// is replaced by the session's id, and `$N` by a number that is different in each copy.
import type { CustomType } from '@/main/sessions/parseSessionLog';
import type { VendorNotificationMethod } from '@/shared/acp/notifications';
import type { SessionUpdateKind } from '@/shared/acp/protocol';
import * as logged from '@/shared/acp/sessionLog';
import * as vendor from '@/shared/acp/vendor';
import type { Params } from './rpc';

const sessionId = '$SESSION';
const CHILD = 'child';
const text = { type: 'text', text: 'Words. ' };
const diff = { type: 'diff', path: 'a.ts', oldText: 'a', newText: 'b' };
const todos = {
  schemaVersion: 1,
  scope: { kind: 'global' },
  todos: [{ id: 1, content: 'Do', status: 'in_progress', activeForm: 'Doing', note: 'Soon' }],
};

const UPDATES: Record<SessionUpdateKind, Params[]> = {
  subagent_update: [{ sessionId: CHILD, title: 'Child', cwd: '/', state: { state: 'idle', stopReason: 'end_turn' } }],
  user_message_chunk: [{ messageId: 'user-$N', content: text }],
  agent_message_chunk: [
    { messageId: 'reply', content: text, _meta: { vexel: { requestedModelId: 'a/b', responseModelId: 'a/c' } } },
    { content: { type: 'resource_link', uri: '/a-$N.md', name: 'a.md', title: 'A', mimeType: 'text/plain', size: 1 } },
  ],
  agent_thought_chunk: [{ messageId: 'thought', content: text }],
  tool_call: [
    {
      toolCallId: 'read-$N',
      name: 'read',
      title: 'Read',
      kind: 'read',
      status: 'completed',
      locations: [{ path: 'a.ts', line: 1 }],
      rawInput: { offset: 1, limit: 2 },
      content: [{ type: 'content', content: text }, diff, { type: 'terminal', terminalId: 't' }],
    },
    { toolCallId: 'child-$N', name: 'subagent', content: [{ type: 'session', sessionId: CHILD }] },
  ],
  tool_call_update: [
    {
      toolCallId: 'wait-$N',
      name: 'bash_control',
      status: 'in_progress',
      rawInput: { command: 'make' },
      _meta: { generatedChars: 1, bashControlWait: { commands: [{ command: 'make', startedAt: '2030-01-01' }] } },
    },
    { toolCallId: 'todo-$N', name: 'update_todos', status: 'completed', rawOutput: { isError: false, details: todos } },
  ],
  plan: [{ entries: [{ content: 'Do', status: 'pending', priority: 'high' }] }],
  session_info_update: [{ title: 'Title' }],
  available_commands_update: [{ availableCommands: [{ name: 'do', description: 'Does', input: { hint: 'what' } }] }],
  config_option_update: [
    {
      configOptions: [
        {
          id: 'model',
          currentValue: 'a/b',
          options: [
            {
              value: 'a/b',
              name: 'B',
              description: 'Good',
              _meta: { vexel: { thinking: { availability: 'multiple', levels: ['low'], currentValue: 'low' } } },
            },
          ],
        },
      ],
    },
  ],
  usage_update: [{ used: 1, size: 2 }],
  session_message: [{ senderSessionId: sessionId, recipientSessionId: CHILD, messageId: 'to-$N', content: [text] }],
};

const updates = Object.entries(UPDATES).flatMap(([sessionUpdate, samples]) =>
  samples.map((sample) => ({ sessionUpdate, ...sample })),
);

const VENDOR_NOTIFICATIONS: Record<VendorNotificationMethod, Params[]> = {
  [vendor.EXT_QUEUE_DROPPED_NOTIFICATION]: [{ steering: ['a'], followUp: ['b'], reason: 'cancel' }],
  [vendor.EXT_AGENT_ACTIVITY_NOTIFICATION]: [
    { kind: 'auto_retry_start', attempt: 1, delayMs: 1 },
    { kind: 'compaction_end', result: { tokensBefore: 1 } },
  ],
  [vendor.EXT_ROUTED_MODEL_NOTIFICATION]: [{ requestedModelId: 'a/b', routedModelId: 'a/c' }],
  [vendor.EXT_BACKGROUND_RUN_START_NOTIFICATION]: [{ reason: 'task' }],
  [vendor.EXT_BACKGROUND_RUN_END_NOTIFICATION]: [{ stopReason: 'end_turn' }],
};

/** A method and its parameters. */
export type Sample = [method: string, params: Params];

export const NOTIFICATIONS: Sample[] = [
  ...updates.map((update): Sample => ['session/update', { sessionId, update }]),
  ['session/update', { sessionId: CHILD, update: updates.find((one) => one.sessionUpdate === 'tool_call') }],
  ...Object.entries(VENDOR_NOTIFICATIONS).flatMap(([method, samples]) =>
    samples.map((sample): Sample => [method, { sessionId, ...sample }]),
  ),
];

export const REQUESTS: Sample[] = [
  [
    'session/request_permission',
    {
      sessionId,
      toolCall: {
        toolCallId: 'ask-$N',
        title: 'ls',
        kind: 'execute',
        rawInput: { command: 'ls' },
        content: [{ type: 'session', sessionId: CHILD }],
      },
      options: [{ optionId: 'once', name: 'Allow once', kind: 'allow_once' }],
    },
  ],
  ['fs/write_text_file', { sessionId, path: 'a.dat', content: 'a' }],
  ['fs/read_text_file', { sessionId, path: 'a.dat', line: 1, limit: 1 }],
  [
    'terminal/create',
    { sessionId, command: 'true', args: ['a'], env: [{ name: 'A', value: 'a' }], cwd: '/', outputByteLimit: 9 },
  ],
  ...['output', 'wait_for_exit', 'kill', 'release'].map((verb): Sample => [
    `terminal/${verb}`,
    { sessionId, terminalId: 't' },
  ]),
  ['_vexel/unknown', { sessionId, id: 'vendor-$N' }],
  [
    'elicitation/create',
    {
      sessionId,
      mode: 'form',
      message: 'Which?',
      toolCallId: 'question-$N',
      requestedSchema: {
        properties: { answer: { type: 'string', oneOf: [{ const: 'a', title: 'A' }] } },
        required: ['answer'],
      },
    },
  ],
];

const message = (role: string, fields: Params) => ({ type: 'message', message: { role, timestamp: 4e12, ...fields } });

/** The data of each type of custom line, except the one that marks a log as a subagent's. */
const CUSTOM_DATA: Record<Exclude<CustomType, typeof logged.VEXEL_SUBAGENT_SESSION_EVENT>, unknown> = {
  [logged.MULTI_MODEL_ENABLED]: false,
  [logged.PERMISSION_MODE_RECORD]: { mode: 'default' },
  [logged.FEEDBACK_SUMMARY]: { sentiment: 'positive', reason: 'Good' },
  [logged.ROUTED_MODEL_RESOLUTION]: { requestedId: 'auto', provider: 'a', modelId: 'b' },
  [logged.VEXEL_ARTIFACTS]: { artifacts: [{ path: '/a-$N.md', name: 'a.md', mimeType: 'text/plain' }] },
  [logged.SUBAGENT_RECORD_TYPE]: { id: 'child-$N', status: 'completed', toolCallId: 'call-$N', startedAt: 1 },
  [logged.BASH_BACKGROUND_SETTLE]: { toolCallId: 'call-$N', isError: true },
  [logged.TURN_ERROR_CLASSIFICATION]: { reason: 'rate_limit', retryAtMs: 4e12, rawMessage: 'Later.' },
};

export const LOG_LINES: Params[] = [
  message('user', { content: [text] }),
  message('assistant', {
    content: [
      { type: 'thinking', thinking: 'Hm.' },
      { type: 'toolCall', id: 'call-$N', name: 'read', arguments: { path: 'a.ts' } },
      text,
    ],
    model: 'b',
    responseModel: 'c',
    stopReason: 'error',
    errorMessage: 'No.',
  }),
  message('toolResult', { toolCallId: 'call-$N', toolName: 'update_todos', content: [text], details: todos }),
  { type: 'session_info', name: 'Title' },
  { type: 'model_change', provider: 'a', modelId: 'b' },
  { type: 'compaction', tokensBefore: 1 },
  ...Object.entries(CUSTOM_DATA).map(([customType, data]) => ({ type: 'custom', customType, data })),
].map((line) => ({ id: 'line-$N', timestamp: '2096-01-01T00:00:00.000Z', ...line }));
