// Interprets the error of a failed prompt: whether the user must sign in, what the user sees, and what is logged.
import { plainString } from '@/main/core/errors';
import { ACP_AUTH_ERROR_CODE, ACP_INTERNAL_ERROR_CODE } from '@/shared/acp/protocol';
import { parseTurnErrorData, type TurnError, type TurnErrorData } from '@/shared/types/turnError';
import { isRecord } from '@/shared/utils/unknownValues';

/** Messages of internal errors that are caused by an unusable API key. */
const CREDENTIAL_RESOLUTION_PATTERN = /API key auth failed|Failed to resolve API key/;

export function isAuthRequiredError(error: unknown): boolean {
  if (typeof error !== 'object' || error === null) return false;
  const { code, message } = error as { code?: unknown; message?: unknown };
  if (code === ACP_AUTH_ERROR_CODE) return true;
  return code === ACP_INTERNAL_ERROR_CODE && typeof message === 'string' && CREDENTIAL_RESOLUTION_PATTERN.test(message);
}

const HARNESS_BUSY_PATTERN = /already has a prompt in progress/;

/** Whether a prompt was refused because the agent is still working on a turn that the application no longer follows. */
export const isAgentBusyError = (error: unknown): boolean =>
  isRecord(error) && typeof error.message === 'string' && HARNESS_BUSY_PATTERN.test(error.message);

export const STILL_WORKING =
  'The agent is still working, so your message was not sent. Wait for it to finish, or stop it first.';

/** Returns the error as it is shown to the user. */
export function extractTurnErrorData(error: unknown): TurnError {
  const { message, stack, data } = (typeof error === 'object' && error !== null ? error : {}) as Record<
    string,
    unknown
  >;
  if (isAgentBusyError(error)) return { text: STILL_WORKING };
  const parsed = parseTurnErrorData(data);
  return {
    text: (typeof message === 'string' && message) || plainString(error) || 'Request failed',
    ...(error instanceof Error && typeof stack === 'string' && { detail: stack }),
    ...(parsed && parsed.kind !== 'auth' && { ...parsed, kind: parsed.kind }),
  };
}

export interface PromptErrorDiagnostics {
  hasErrorData: boolean;
  errorCode?: number;
  turnErrorKind?: TurnErrorData['kind'];
  httpStatusCode?: number;
}

/** Returns what may be logged about a failed request: codes and types, but no text. */
export function extractPromptErrorDiagnostics(error: unknown): PromptErrorDiagnostics {
  const { code, data } = (typeof error === 'object' && error !== null ? error : {}) as Record<string, unknown>;
  const kind = parseTurnErrorData(data)?.kind;
  const status = isRecord(data) ? data.httpStatusCode : undefined;
  return {
    hasErrorData: isRecord(data),
    ...(typeof code === 'number' && Number.isFinite(code) && { errorCode: code }),
    ...(kind && { turnErrorKind: kind }),
    ...(Number.isInteger(status) &&
      Number(status) >= 100 &&
      Number(status) <= 599 && { httpStatusCode: Number(status) }),
  };
}
