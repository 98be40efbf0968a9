// Sends HTTP requests to the Norvex web API. Paths and credentials are determined elsewhere.

export interface HttpRequest {
  method: string;
  headers: Record<string, string>;
  body?: string;
  /** Aborted on timeout. */
  signal: AbortSignal;
}

export interface HttpResponse {
  ok: boolean;
  status: number;
  json(): Promise<unknown>;
  text(): Promise<string>;
}

/** Rejects only if the request could not be completed. Every HTTP status counts as a response. */
export type HttpTransport = (url: string, request: HttpRequest) => Promise<HttpResponse>;

export const defaultHttpTransport: HttpTransport = async (url, request) => {
  // Don't follow redirects, because `fetch` would also send the API key to the new address.
  const response = await fetch(url, { ...request, headers: checkedHeaders(request.headers), redirect: 'manual' });
  // Read the body here, so that an incomplete one is reported as a network error instead of invalid JSON.
  const text = await response.text();
  return {
    ok: response.ok,
    status: response.status,
    json: async (): Promise<unknown> => JSON.parse(text),
    text: async () => text,
  };
};

function checkedHeaders(headers: Record<string, string>): Headers {
  try {
    return new Headers(headers);
  } catch {
    // The original error quotes the value, which is a secret. Don't pass it on, not even as the cause.
    throw new Error('the credential holds a character that cannot be sent');
  }
}
