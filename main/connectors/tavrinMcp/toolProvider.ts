// The interface between the application's MCP server and its tools.
import type { z } from 'zod';

export interface ToolDefinition {
  name: string;
  description: string;
  /** Fields of the tool's arguments. */
  inputSchema: z.ZodRawShape;
}

type ToolErrorCode = 'INVALID_ARGUMENTS' | 'TASK_NOT_FOUND' | 'UNSUPPORTED_TARGET' | 'NOT_ALLOWED' | 'INTERNAL';

export interface ToolFailure {
  ok: false;
  error: { code: ToolErrorCode; message: string; issues?: z.core.$ZodIssue[] };
}

/** `data` is for programs; `text` contains the same information for the agent to read. */
export type TavrinToolResult = { ok: true; data: Record<string, unknown>; text: string } | ToolFailure;

export interface ToolProvider {
  listTools(): ToolDefinition[];
  /** Never rejects. Errors are returned as results. */
  callTool(name: string, args: unknown): Promise<TavrinToolResult>;
}

/** Thrown by a tool if the session must not do what the agent asks for. */
export class NotAllowedError extends Error {}

export const mcpToolError = (code: ToolErrorCode, message: string, issues?: z.core.$ZodIssue[]): ToolFailure => ({
  ok: false,
  error: { code, message, ...(issues && { issues }) },
});

export const unknownTool = (name: string): ToolFailure => mcpToolError('INVALID_ARGUMENTS', `Unknown tool "${name}"`);

export function mergeToolProviders(...providers: ToolProvider[]): ToolProvider {
  return {
    listTools: () => providers.flatMap((provider) => provider.listTools()),
    async callTool(name, args) {
      const owner = providers.find((provider) => provider.listTools().some((tool) => tool.name === name));
      return owner ? owner.callTool(name, args) : unknownTool(name);
    },
  };
}

export function assertUniqueNames(tools: readonly ToolDefinition[]): void {
  const seen = new Set<string>();
  for (const { name } of tools) {
    if (seen.has(name)) throw new Error(`Duplicate Tavrin MCP tool "${name}"`);
    seen.add(name);
  }
}
