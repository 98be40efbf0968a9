// How a request reaches the Norvex web API, apart from what is asked and with which credential.

export interface HttpRequest {
  method: string;
  headers: Record<string, string>;
  body?: string;
  /** Fires at the time-out. */
  signal: AbortSignal;
}

export interface HttpResponse {
  ok: boolean;
  status: number;
  json(): Promise<unknown>;
  text(): Promise<string>;
}

/** Fails when the request cannot be carried out; every status is an answer. */
export type HttpTransport = (url: string, request: HttpRequest) => Promise<HttpResponse>;

export const defaultHttpTransport: HttpTransport = async (url, request) => {
  // `fetch` would carry an API key along to wherever a redirect points.
  const response = await fetch(url, { ...request, headers: checkedHeaders(request.headers), redirect: 'manual' });
  // Read here, so that a body which is cut off is a failure of the transport and never looks like bad JSON.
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
    // The refusal quotes the value, which is a secret: it goes no further, not even as a cause.
    throw new Error('the credential holds a character that cannot be sent');
  }
}
