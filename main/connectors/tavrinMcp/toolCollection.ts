// Declares a group of tools: the sessions that can use them, their arguments and their handlers.
import type { z } from 'zod';
import { errorMessage } from '@/main/core/errors';
import { TAVRIN_TOOL_NAME_PREFIX } from '@/shared/mcp/tavrinServer';
import type { Session } from '@/shared/types/session';
import {
  mcpToolError,
  assertUniqueNames,
  NotAllowedError,
  type TavrinToolResult,
  type ToolDefinition,
  type ToolFailure,
  type ToolProvider,
  unknownTool,
} from './toolProvider';

interface ToolDeclaration<Schema extends z.ZodObject, Services> {
  /** The name without the prefix that all tools share. */
  name: string;
  description: string;
  /** Use a strict schema, so that a misspelt field is reported instead of ignored. */
  schema: Schema;
  /** Ignore all arguments that the agent sends. */
  ignoreArguments?: boolean;
  handler(args: z.output<Schema>, services: Services, sessionId: string): Promise<TavrinToolResult>;
}

interface BuiltTool<Services> {
  definition: ToolDefinition;
  call(args: unknown, services: Services, sessionId: string): Promise<TavrinToolResult>;
}

type BuildTool<Services> = <Schema extends z.ZodObject>(
  declaration: ToolDeclaration<Schema, Services>,
) => BuiltTool<Services>;

interface ToolCollection<Services> {
  applies(session: Session): boolean;
  definitions: readonly ToolDefinition[];
  bind(services: Services): { provider(sessionId: string): ToolProvider };
}

function parseArgs<Schema extends z.ZodObject>(
  toolName: string,
  schema: Schema,
  args: unknown,
): { ok: true; data: z.output<Schema> } | ToolFailure {
  const parsed = schema.safeParse(args ?? {});
  if (parsed.success) return { ok: true, data: parsed.data };
  return mcpToolError('INVALID_ARGUMENTS', `Invalid arguments for ${toolName}`, parsed.error.issues);
}

export function defineTavrinToolCollection<Services>({
  applies,
  tools: declare,
}: {
  applies(session: Session): boolean;
  tools(tool: BuildTool<Services>): BuiltTool<Services>[];
}): ToolCollection<Services> {
  const tools = declare(({ name, description, schema, ignoreArguments, handler }) => {
    const fullName = TAVRIN_TOOL_NAME_PREFIX + name;
    return {
      definition: { name: fullName, description, inputSchema: schema.shape },
      async call(args, services, sessionId) {
        const parsed = parseArgs(fullName, schema, ignoreArguments ? {} : args);
        return parsed.ok ? handler(parsed.data, services, sessionId) : parsed;
      },
    };
  });
  const definitions = tools.map(({ definition }) => definition);
  assertUniqueNames(definitions);

  const providerFor = (services: Services, sessionId: string): ToolProvider => ({
    listTools: () => definitions,
    async callTool(name, args) {
      const tool = tools.find(({ definition }) => definition.name === name);
      if (!tool) return unknownTool(name);
      try {
        return await tool.call(args, services, sessionId);
      } catch (error) {
        return mcpToolError(error instanceof NotAllowedError ? 'NOT_ALLOWED' : 'INTERNAL', errorMessage(error));
      }
    },
  });
  return {
    applies,
    definitions,
    bind: (services) => ({ provider: (sessionId) => providerFor(services, sessionId) }),
  };
}
