// Sends HTTP requests to the Norvex web API. Paths and credentials are determined elsewhere.

/** Much longer than any response of the API. */
const MAX_BODY_CHARS = 8 * 1024 * 1024;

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
  const text = await readText(response);
  return {
    ok: response.ok,
    status: response.status,
    json: async (): Promise<unknown> => JSON.parse(text),
    text: async () => text,
  };
};

/** Stops the download of a body that is too long. What was read until then isn't valid JSON, and is reported as such. */
async function readText({ body }: Response): Promise<string> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const part of body ?? []) {
    text += decoder.decode(part, { stream: true });
    if (text.length > MAX_BODY_CHARS) break;
  }
  return text + decoder.decode();
}

function checkedHeaders(headers: Record<string, string>): Headers {
  try {
    return new Headers(headers);
  } catch {
    // The original error quotes the value, which is a secret. Don't pass it on, not even as the cause.
    throw new Error('the credential contains an invalid character');
  }
}
