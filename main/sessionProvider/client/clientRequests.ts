// Handles the requests that every agent may send to the client: permissions, questions for the user and vendor
// requests. The handler of the session's running turn receives them. For a subagent, that is its parent's handler.
import { randomUUID } from 'node:crypto';
import {
  client,
  CreateElicitationRequest,
  RequestError,
  type ClientApp,
  type ClientRequestContext,
  type CreateElicitationResponse,
  type Implementation,
  type RequestPermissionResponse,
} from '@agentclientprotocol/sdk';
import { errorMessage } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import { readFormChoices } from '@/shared/acp/formChoices';
import { readSubagentSessionLink } from '@/shared/acp/content';
import { ACP_INTERNAL_ERROR_CODE, SESSION_UPDATE } from '@/shared/acp/protocol';
import { formRequestSchema, permissionRequestSchema, readSessionNotification } from '@/shared/acp/updates';
import { APP_NAME } from '@/shared/constants/app';
import { isRecord } from '@/shared/utils/unknownValues';
import type {
  AcpRequestHandler,
  ElicitationParams,
  ElicitationReply,
  JsonRecord,
  PermissionToolCall,
  SessionNotification,
} from '../types';
import { cancelPermissions, parentOf, takeElicitation, type AcpClientDeps } from './pendingRequests';
import { handleExtNotification, handleSessionUpdate, isSessionMetadataUpdate, readText } from './sessionUpdates';

const log = createLogger('acp');

// ---- The handler table

export const CLIENT_NAME = 'vexel-tavrin';
/** How this client identifies itself to the agent. The version is the client's, not the application's. */
export const CLIENT_INFO: Implementation = { name: CLIENT_NAME, title: APP_NAME, version: '0.7.1' };

/**
 * `acpStreams` combines several `session/update` notifications into one message with this method, so that the protocol
 * library doesn't process them itself. It would reject unknown types of updates and content, and would spend far more
 * time on a token than the rest of the application.
 */
export const SESSION_UPDATES_METHOD = `${CLIENT_NAME}/session_updates`;

/** Gives no access to this computer's files or terminals, because the agent may run on another one. */
export function buildClient(deps: AcpClientDeps): ClientApp {
  const asReceived = (params: unknown): JsonRecord => (isRecord(params) ? params : {});
  return client({ name: CLIENT_NAME })
    .onNotification(SESSION_UPDATES_METHOD, readUpdates, ({ params, signal }) => {
      for (const notification of params) receiveUpdate(notification, deps, signal);
    })
    .onRequest(
      'session/request_permission',
      asReceived,
      answering(({ params, signal }) => handlePermissionRequest(params, deps, signal)),
    )
    .onRequest(
      'elicitation/create',
      asReceived,
      answering(({ params, signal }) => handleElicitation(params, deps, signal)),
    )
    .onRequest(
      '*',
      answering(({ method, params }) => {
        if (/^(fs|terminal)\//.test(method)) throw RequestError.methodNotFound(method);
        return handleExtMethod(method, params);
      }),
    )
    .onNotification('*', ({ method, params }) => handleExtNotification(method, params, deps));
}

const readUpdates = (params: unknown): SessionNotification[] =>
  Array.isArray(params) ? params.flatMap((one) => readSessionNotification(one) ?? []) : [];

function receiveUpdate(notification: SessionNotification, deps: AcpClientDeps, source: AbortSignal): void {
  const { update } = notification;
  if (deps.heldUpdates && !isSessionMetadataUpdate(update.sessionUpdate)) {
    const prompt = update.sessionUpdate === SESSION_UPDATE.userMessageChunk ? readText(update) : undefined;
    deps.heldUpdates.push({ prompt, deliver: () => receiveUpdate(notification, deps, source) });
    return;
  }
  try {
    handleSessionUpdate(notification, deps, source);
  } catch (error) {
    log.error('session update failed', error);
  }
}

/** Reports every error to the agent as a protocol error with the same message. */
export function answering<Params, Response>(
  handler: (context: ClientRequestContext<Params>) => Response | Promise<Response>,
) {
  return async (context: ClientRequestContext<Params>): Promise<Response> => {
    try {
      return await handler(context);
    } catch (error) {
      throw error instanceof RequestError ? error : new RequestError(ACP_INTERNAL_ERROR_CODE, errorMessage(error));
    }
  };
}

export function findRequestHandler(deps: AcpClientDeps, sessionId: string): AcpRequestHandler | undefined {
  return deps.requestHandlersBySession.get(parentOf(deps, sessionId));
}

// ---- Permissions

export async function handlePermissionRequest(
  params: JsonRecord,
  deps: AcpClientDeps,
  signal: AbortSignal,
): Promise<RequestPermissionResponse> {
  const request = permissionRequestSchema.safeParse(params);
  if (!request.success) {
    log.warn('a permission request that the user could not answer was cancelled');
    return { outcome: { outcome: 'cancelled' } };
  }
  if (deps.whenAttached) await deps.whenAttached;
  const { sessionId, toolCall, options } = request.data;
  const parentSessionId = deps.subagents.getParentSessionId(sessionId);
  const withdraw = () => cancelPermissions(deps, parentSessionId ?? sessionId, sessionId, toolCall.toolCallId);
  try {
    const handler = findRequestHandler(deps, sessionId);
    if (!handler || signal.aborted || deps.isStopped(sessionId)) return { outcome: { outcome: 'cancelled' } };
    signal.addEventListener('abort', withdraw, { once: true });
    const outcome =
      parentSessionId === undefined
        ? await handler.onPermissionRequest(sessionId, toolCall, options)
        : await handler.onPermissionRequest(
            sessionId,
            permissionToolCall(toolCall, sessionId),
            options,
            parentSessionId,
          );
    return { outcome };
  } catch (error) {
    log.error('permission request failed', error);
    return { outcome: { outcome: 'cancelled' } };
  } finally {
    signal.removeEventListener('abort', withdraw);
  }
}

/** Adds a link to the session of the subagent that asks. */
function permissionToolCall(toolCall: PermissionToolCall, childSessionId: string): PermissionToolCall {
  const content = Array.isArray(toolCall.content) ? toolCall.content : [];
  const linked = content.some((item) => readSubagentSessionLink([item]) === childSessionId);
  return linked ? toolCall : { ...toolCall, content: [...content, { type: 'session', sessionId: childSessionId }] };
}

// ---- Questions for the user

export async function handleElicitation(
  params: JsonRecord,
  deps: AcpClientDeps,
  signal: AbortSignal,
): Promise<CreateElicitationResponse> {
  const form = formRequestSchema.safeParse(params).data;
  const isForm = CreateElicitationRequest.isForm(params as never);
  if (!isForm || !form || signal.aborted || deps.isStopped(form.sessionId)) return { action: 'cancel' };
  const { sessionId, toolCallId, message, requestedSchema } = form;
  const parentSessionId = deps.subagents.getParentSessionId(sessionId);
  if (parentSessionId !== undefined && !deps.requestHandlersBySession.has(parentSessionId)) return { action: 'cancel' };

  const parent = parentSessionId ?? sessionId;
  const subagentSessionId = parentSessionId === undefined ? undefined : sessionId;
  const requestId = randomUUID();
  const question: ElicitationParams = {
    message,
    schema: requestedSchema,
    ...(toolCallId !== undefined && { toolCallId }),
    ...(subagentSessionId !== undefined && { subagentSessionId }),
  };

  const reply = await new Promise<ElicitationReply>((resolve, reject) => {
    const onAbort = (): void => {
      if (!deps.elicitationResolvers.delete(requestId)) return;
      resolve({ cancelled: true });
      deps.callbacks.onElicitationCancelled(parent, requestId, subagentSessionId);
    };
    const settling =
      <T>(settle: (value: T) => void) =>
      (value: T): void => {
        signal.removeEventListener('abort', onAbort);
        settle(value);
      };
    signal.addEventListener('abort', onAbort, { once: true });
    deps.elicitationResolvers.set(requestId, {
      resolve: settling(resolve),
      reject: settling(reject),
      acpSessionId: sessionId,
      params: question,
    });
    // Don't ask before this handler has returned, so that an immediate answer finds the question.
    queueMicrotask(() => {
      try {
        deps.callbacks.onElicitation(requestId, parent, question);
      } catch (error) {
        takeElicitation(deps, requestId)?.reject(error instanceof Error ? error : new Error(errorMessage(error)));
      }
    });
  });
  return elicitationResultFromValue(question.schema, reply);
}

/** Returns the answer as the value of the form's first required field or, if none is required, of its first field. */
export function elicitationResultFromValue(
  schema: JsonRecord,
  { value, cancelled }: ElicitationReply,
): CreateElicitationResponse {
  if (cancelled) return { action: 'cancel' };
  const required: unknown = Array.isArray(schema.required) ? schema.required[0] : undefined;
  const fields = isRecord(schema.properties) ? schema.properties : {};
  const key = typeof required === 'string' ? required : Object.keys(fields)[0];
  if (key === undefined) return { action: 'accept', content: {} };
  return { action: 'accept', content: { [key]: valueOfChoice(fields[key], value) ?? value ?? '' } };
}

/** The user chooses among the titles of a `oneOf`, but the form accepts only the matching values. */
function valueOfChoice(field: unknown, shown: ElicitationReply['value']): string | undefined {
  if (!isRecord(field) || !Array.isArray(field.oneOf)) return undefined;
  return readFormChoices(field.oneOf).find(({ text }) => text === shown)?.value;
}

// ---- Vendor requests

/** The application serves no vendor requests. */
function handleExtMethod(method: string, params: unknown): object {
  if (!isRecord(params) || typeof params.id !== 'string' || typeof params.sessionId !== 'string') {
    log.error(`missing params for extMethod ${method}, call was dropped`);
    return {};
  }
  log.debug(`vexel tried to call ${method}, refused`);
  throw RequestError.methodNotFound(method);
}
