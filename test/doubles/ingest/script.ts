// The settings of the double for crash reports and analytics, and what it records.

/** How every request is answered. */
export interface IngestScript {
  delayMs?: number;
  /** Delays the response until this gate is open. */
  gate?: string;
  /** Replaces 200. */
  status?: number;
  /** Headers of the response, such as rate limits. */
  headers?: Record<string, string>;
  /** Closes the connection, like a server that is down. */
  hangUp?: boolean;
}

export interface ReceivedItem {
  headers: { type: string; filename?: string; [name: string]: unknown };
  /** Parsed JSON; absent if the item was written to a file. */
  payload?: unknown;
  /** The path of the attachment, relative to the folder of the reports. */
  file?: string;
}

/** One report, or anything else that the client sends as a unit. */
export interface ReceivedEnvelope {
  headers: Record<string, unknown>;
  items: ReceivedItem[];
}

export interface ReceivedEvent {
  event: string;
  properties: Record<string, unknown>;
  [name: string]: unknown;
}
