// The only type of error that the Norvex web API's client throws. Its message tells the user what to do next.

export type NorvexApiErrorKind = 'missing-api-key' | 'auth' | 'http' | 'invalid-response' | 'unreachable';

export class NorvexApiError extends Error {
  override readonly name = 'NorvexApiError';
  /** The HTTP status, if the request was rejected. */
  readonly status?: number;
  /** The response body, if the request was rejected and the body is JSON. */
  readonly details?: unknown;

  constructor(
    readonly kind: NorvexApiErrorKind,
    message: string,
    { status, details, cause }: { status?: number; details?: unknown; cause?: unknown } = {},
  ) {
    super(message, cause === undefined ? undefined : { cause });
    this.status = status;
    this.details = details;
  }
}

export const isNorvexApiError = (value: unknown): value is NorvexApiError => value instanceof NorvexApiError;

export const isMissingApiKey = (value: unknown): boolean => isNorvexApiError(value) && value.kind === 'missing-api-key';

/** Whether the web API may answer differently later, although the user does nothing. */
export const isOutage = ({ kind, status = 0 }: NorvexApiError): boolean =>
  kind !== 'missing-api-key' && (status < 400 || status >= 500 || status === 429);
