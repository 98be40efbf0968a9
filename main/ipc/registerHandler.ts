// Handles what all operations have in common: checks the sender, logs the request, validates the payload, and turns the
// result or error into the reply.
import type { z } from 'zod';
import {
  channelOf,
  type IpcResult,
  ONE_WAY_OPERATIONS,
  type OperationName,
  type OperationReply,
  type Operations,
  type PayloadOf,
} from '@/bridge/operations';
import { InvalidResultError, isHarnessGone, serializeError } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { isDevelopmentRendererUrl } from '@/main/core/schemes/appScheme';
import { APP_HOST, APP_SCHEME } from '@/shared/constants/schemes';
import { isRecord } from '@/shared/utils/unknownValues';
import type { Channels, ChannelSender } from '@/shell/contract';

const log = createLogger('ipc');

/** Returns what is logged about a request: the names of its fields, but never their values. */
export function requestProps(channel: string, args: readonly unknown[]): Record<string, unknown> {
  const [payload] = args;
  if (!isRecord(payload)) return { dir: 'request', channel };
  const { sessionId } = payload;
  return {
    dir: 'request',
    channel,
    payloadKeys: Object.keys(payload),
    ...(typeof sessionId === 'string' && { sessionId }),
  };
}

export class InvalidIpcPayloadError extends Error {
  override readonly name = 'InvalidIpcPayloadError';

  constructor(
    readonly channel: string,
    readonly issues: string[],
  ) {
    super(`Invalid IPC payload for channel "${channel}": ${issues.join(', ')}`);
  }
}

export function validate<Schema extends z.ZodType>(
  operation: OperationName,
  schema: Schema,
  payload: unknown,
): z.output<Schema> {
  const parsed = schema.safeParse(payload);
  if (parsed.success) return parsed.data;
  throw new InvalidIpcPayloadError(
    channelOf(operation),
    parsed.error.issues.map(({ path, message }) => `${path.join('.')}: ${message}`),
  );
}

/** Accepts only the application's own page: `vexel://app/…`, or the page of the development server if one is set. */
export function isTrustedRendererUrl(address: string | null): boolean {
  if (!address || !URL.canParse(address)) return false;
  const { protocol, host } = new URL(address);
  return protocol === `${APP_SCHEME}:` ? host === APP_HOST : isDevelopmentRendererUrl(address);
}

export function assertTrustedRenderer(sender: ChannelSender, channel: string): void {
  if (!isTrustedRendererUrl(sender.frameUrl)) throw new Error(`Invalid IPC sender for channel "${channel}"`);
}

/** A sign-in that the user has cancelled is not an error of the application. */
const CANCELLED: ReadonlySet<string> = new Set(['AUTH_ABORTED', 'SSO_REQUEST_NOT_FOUND']);

/** Handles an operation with arguments. */
export interface Handler<Result, Payload = never> {
  /** Names the arguments. All others are dropped. */
  schema: z.ZodType;
  /** Checks the payload. Its type is only for the compiler, which compares it with what the page sends. */
  answer: (operation: OperationName, payload: Payload) => Result;
}

type Reply<O extends OperationName> = OperationReply<O> | Promise<OperationReply<O>>;

/** An operation without arguments is handled by a plain function, and its payload is ignored. */
export type Handlers = {
  [O in OperationName]?: Parameters<Operations[O]> extends [] ? () => Reply<O> : Handler<Reply<O>, PayloadOf<O>>;
};

/** Creates a handler that receives the arguments after `schema` has checked them. */
export const on = <Schema extends z.ZodType, Result>(
  schema: Schema,
  handle: (request: z.output<Schema>) => Result,
): Handler<Result, z.input<Schema>> => ({
  schema,
  answer: (operation, payload) => handle(validate(operation, schema, payload ?? {})),
});

type Answer = (payload: unknown) => unknown;

export function registerHandlers(registry: Channels, handlers: Handlers): void {
  const oneWay: readonly OperationName[] = ONE_WAY_OPERATIONS;
  for (const [name, handler] of Object.entries(handlers)) {
    const operation = name as OperationName;
    const answer: Answer = (payload) =>
      typeof handler === 'function' ? handler() : handler.answer(operation, payload as never);
    const register = oneWay.includes(operation) ? registerListener : registerHandler;
    register(registry, channelOf(operation), answer);
  }
}

function registerHandler(registry: Channels, channel: string, answer: Answer): void {
  registry.handle(channel, async (sender, payload): Promise<IpcResult> => {
    const props = requestProps(channel, [payload]);
    log.info(props);
    try {
      assertTrustedRenderer(sender, channel);
      return { ok: true, data: await answer(payload) };
    } catch (error) {
      const failure = serializeError(error);
      const errorCode = failure.error.code;
      const isFailure = !CANCELLED.has(errorCode) && !isHarnessGone(error);
      // The page doesn't receive the details of an invalid answer from the agent, so log them here.
      const problem = error instanceof InvalidResultError && { problem: error.message };
      log[isFailure ? 'error' : 'info']({ ...props, errorCode, ...problem });
      return failure;
    }
  });
}

/** Nobody waits for a reply, so messages from other pages, invalid messages and errors are ignored. */
function registerListener(registry: Channels, channel: string, answer: Answer): void {
  registry.on(channel, async (sender, payload) => {
    if (!isTrustedRendererUrl(sender.frameUrl)) return;
    try {
      await answer(payload);
    } catch (error) {
      if (error instanceof InvalidIpcPayloadError) log.debug(`invalid ${channel} payload — dropped`);
      else log.debug(`${channel} failed — swallowed`, error);
    }
  });
}
