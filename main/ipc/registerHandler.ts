// The frame that every handler family shares: who may ask, what is logged, how a payload is checked and how a
// value or a failure becomes the reply. A family registers its channels through `registerHandler`.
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

/** What the log says of a request: the names of its fields, never their values. */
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

/** Only the application's own page may ask: `vexel://app/…`, or the development server's page while one is set. */
export function isTrustedRendererUrl(address: string | null): boolean {
  if (!address || !URL.canParse(address)) return false;
  const { protocol, host } = new URL(address);
  return protocol === `${APP_SCHEME}:` ? host === APP_HOST : isDevelopmentRendererUrl(address);
}

export function assertTrustedRenderer(sender: ChannelSender, channel: string): void {
  if (!isTrustedRendererUrl(sender.frameUrl)) throw new Error(`Invalid IPC sender for channel "${channel}"`);
}

/** A sign-in that the user has given up is no failure of the application. */
const CANCELLED: ReadonlySet<string> = new Set(['AUTH_ABORTED', 'SSO_REQUEST_NOT_FOUND']);

type Handler<O extends RequestOperation> = (
  payload: unknown,
  sender: ChannelSender,
) => OperationReply<O> | Promise<OperationReply<O>>;

/** Registers an operation's channel and answers the operation's name. */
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
      const isTrouble = !CANCELLED.has(errorCode) && !isHarnessGone(error);
      // The page is not told what exactly was wrong with the agent's answer.
      const problem = error instanceof InvalidResultError && { problem: error.message };
      log[isTrouble ? 'error' : 'info']({ ...props, errorCode, ...problem });
      return failure;
    }
  });
  return operation;
}

const noPayloadSchema = z.looseObject({});

/** The same for an operation without arguments, whose payload may be missing or any record. */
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

/** Nobody waits for a reply: what comes from elsewhere, is no such message or fails, is dropped. */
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
