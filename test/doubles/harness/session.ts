// One session of the scripted agent: its settings, its log and its queued steers.
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { MODEL_OPTION_ID, PERMISSION_MODE_OPTION_ID, THINKING_OPTION_ID } from '@/shared/acp/configOptions';
import { SESSION_UPDATE } from '@/shared/acp/protocol';
import { PERMISSION_MODE_RECORD } from '@/shared/acp/sessionLog';
import { AUTO_MODEL_REF, DEEPSEEK_MODEL_REF } from '@/shared/constants/models';
import type { ModelThinking } from '@/shared/types/capabilities';
import { agentDir, SessionLog, type LogLine } from './log';
import { INVALID_PARAMS, RpcError, type Params } from './rpc';

interface Model {
  id: string;
  name: string;
  thinking: Omit<ModelThinking, 'currentValue'>;
}

export const MODELS: readonly Model[] = [
  {
    id: AUTO_MODEL_REF,
    name: 'Auto (picks a model for each task)',
    thinking: { availability: 'routed', levels: [], virtual: 'auto' },
  },
  {
    id: DEEPSEEK_MODEL_REF,
    name: 'DeepSeek v4.1 Flash',
    thinking: { availability: 'multiple', levels: ['off', 'low', 'high'] },
  },
  {
    id: 'vexel-dev/heron-3-large',
    name: 'Heron 3 Large',
    thinking: { availability: 'multiple', levels: ['low', 'medium', 'high', 'max'] },
  },
  { id: 'vexel-dev/wren-1-mini', name: 'Wren 1 Mini', thinking: { availability: 'unsupported', levels: [] } },
];

const MODES = [
  { value: 'default', name: 'Ask first', description: 'Asks before it runs commands or changes files' },
  { value: 'plan', name: 'Plan', description: 'Reads and plans, changes nothing' },
  { value: 'auto', name: 'Auto', description: 'Decides by itself what is safe' },
  { value: 'yolo', name: 'Full access', description: 'Never asks' },
];

const COMMANDS = [
  {
    name: 'script',
    description: 'Play a scene of the scripted agent',
    input: { hint: 'scene, such as tools or long 5000' },
  },
  { name: 'init', description: 'Write a guide to this project for the agent' },
  { name: 'review', description: 'Review the changes in this folder', input: { hint: 'what to look at' } },
];

export interface SessionSetup {
  mcpServers: unknown[];
  systemPrompt?: string;
}

export class Session {
  model = AUTO_MODEL_REF;
  mode = 'default';
  title: string | undefined;
  used = 12_000;
  readonly size = 200_000;
  /** The running turn, with or without a prompt. */
  turn: { cancel(): void; unfinishedReply(): LogLine } | undefined;
  /** Steers that the running turn hasn't picked up yet. */
  steers: string[] = [];
  compaction: { settle: (status: 'completed' | 'cancelled' | 'failed') => void } | undefined;
  /** Tools that the user has always allowed. Subagents share this list. */
  allowed = new Set<string>();
  memory: boolean | null = null;
  #thinking = new Map<string, string>(
    MODELS.flatMap(({ id, thinking }) => {
      const level = thinking.levels[1];
      return level ? [[id, level]] : [];
    }),
  );

  constructor(
    readonly id: string,
    readonly cwd: string,
    public setup: SessionSetup,
    readonly log = new SessionLog(id, cwd),
  ) {}

  /** Restores the settings from the log. */
  restore(lines: LogLine[]): void {
    for (const line of lines) {
      if (line.type === 'session_info' && typeof line.name === 'string') this.title = line.name;
      if (line.type === 'model_change') this.model = `${String(line.provider)}/${String(line.modelId)}`;
      if (line.customType === PERMISSION_MODE_RECORD) this.mode = String((line.data as Params).mode);
    }
  }

  configOptions(): unknown[] {
    const model = MODELS.find(({ id }) => id === this.model);
    const levels = model?.thinking.levels ?? [];
    return [
      {
        id: MODEL_OPTION_ID,
        name: 'Model',
        category: 'model',
        type: 'select',
        currentValue: this.model,
        options: MODELS.map(({ id, name, thinking }) => {
          const currentValue = this.#thinking.get(id);
          return {
            value: id,
            name,
            _meta: { vexel: { thinking: { ...thinking, ...(currentValue && { currentValue }) } } },
          };
        }),
      },
      {
        id: PERMISSION_MODE_OPTION_ID,
        name: 'Permissions',
        category: 'mode',
        type: 'select',
        currentValue: this.mode,
        options: MODES,
      },
      ...(levels.length > 0
        ? [
            {
              id: THINKING_OPTION_ID,
              name: 'Thinking',
              category: 'thought_level',
              type: 'select',
              currentValue: this.#thinking.get(this.model),
              options: levels.map((value) => ({ value, name: value })),
            },
          ]
        : []),
    ];
  }

  thinking(): string | undefined {
    return this.#thinking.get(this.model);
  }

  setOption(configId: unknown, value: unknown): void {
    const known = (values: string[]) => {
      if (typeof value !== 'string' || !values.includes(value))
        throw new RpcError(INVALID_PARAMS, `${String(configId)} cannot be ${String(value)}`);
      return value;
    };
    if (configId === MODEL_OPTION_ID) {
      this.model = known(MODELS.map(({ id }) => id));
      const [provider, ...modelId] = this.model.split('/');
      this.log.append('model_change', { provider, modelId: modelId.join('/') });
    } else if (configId === PERMISSION_MODE_OPTION_ID) {
      this.mode = known(MODES.map((mode) => mode.value));
      this.log.custom(PERMISSION_MODE_RECORD, { mode: this.mode });
    } else if (configId === THINKING_OPTION_ID) {
      this.setThinking(this.model, value);
    } else {
      throw new RpcError(INVALID_PARAMS, `no such option: ${String(configId)}`);
    }
  }

  /** Also selects the model to which the level belongs. */
  setThinking(modelId: unknown, level: unknown): void {
    const model = MODELS.find(({ id }) => id === modelId);
    if (!model || !model.thinking.levels.includes(level as string)) {
      throw new RpcError(INVALID_PARAMS, `${String(modelId)} has no thinking level ${String(level)}`);
    }
    this.#thinking.set(model.id, level as string);
    if (this.model !== model.id) this.setOption(MODEL_OPTION_ID, model.id);
  }

  rename(title: string): void {
    this.title = title;
    this.log.append('session_info', { name: title });
  }

  /** Returns the agent's own commands, and one for each skill in the given folders. */
  commands(skillRoots: string[]): unknown {
    const skills = [...skillRoots, join(agentDir(), 'skills')].flatMap((root) => {
      try {
        return readdirSync(root).filter((name) => existsSync(join(root, name, 'SKILL.md')));
      } catch {
        return [];
      }
    });
    return {
      sessionUpdate: SESSION_UPDATE.availableCommands,
      availableCommands: [
        ...COMMANDS,
        ...skills.map((name) => ({ name: `skill:${name}`, description: `Use the skill ${name}` })),
      ],
    };
  }
}
