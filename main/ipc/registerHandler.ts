// Handles what all operations have in common: checks the sender, logs the request, validates the payload, and turns the
// result or error into the reply. Handler families register their operations with `registerHandler`.
import { z } from 'zod';
import {
  channelOf,
  type IpcResult,
  type OneWayOperation,
  type OperationName,
  type OperationReply,
  type RequestOperation,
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

type Handler<O extends RequestOperation> = (
  payload: unknown,
  sender: ChannelSender,
) => OperationReply<O> | Promise<OperationReply<O>>;

/** Registers the handler of an operation and returns the operation's name. */
export function registerHandler<O extends RequestOperation>(registry: Channels, operation: O, handler: Handler<O>): O {
  const channel = channelOf(operation);
  registry.handle(channel, async (sender, payload): Promise<IpcResult> => {
    const props = requestProps(channel, [payload]);
    log.info(props);
    try {
      assertTrustedRenderer(sender, channel);
      return { ok: true, data: await handler(payload, sender) };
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
  return operation;
}

const noPayloadSchema = z.looseObject({});

/** Like `registerHandler`, for an operation without arguments: its payload may be missing or any object. */
export function registerPlainHandler<O extends RequestOperation>(
  registry: Channels,
  operation: O,
  handler: () => ReturnType<Handler<O>>,
): O {
  return registerHandler(registry, operation, (payload) => {
    validate(operation, noPayloadSchema, payload ?? {});
    return handler();
  });
}

/**
 * Registers a listener for an operation without a reply. Messages from other pages, invalid messages and errors are
 * ignored.
 */
export function registerListener<O extends OneWayOperation, Schema extends z.ZodType>(
  registry: Channels,
  operation: O,
  schema: Schema,
  listener: (payload: z.output<Schema>) => void,
): O {
  registry.on(channelOf(operation), (sender, payload) => {
    if (!isTrustedRendererUrl(sender.frameUrl)) return;
    const parsed = schema.safeParse(payload);
    if (!parsed.success) {
      log.debug(`invalid ${operation} payload — dropped`);
      return;
    }
    try {
      listener(parsed.data);
    } catch (error) {
      log.debug(`${operation} failed — swallowed`, error);
    }
  });
  return operation;
}
