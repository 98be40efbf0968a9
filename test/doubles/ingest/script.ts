// What the double of the crash-report and analytics services is told, and what it keeps; see the README.

/** How every request is answered. */
export interface IngestScript {
  delayMs?: number;
  /** Answers when this gate is open. */
  gate?: string;
  /** In place of 200. */
  status?: number;
  /** With the answer, such as limits. */
  headers?: Record<string, string>;
  /** Closes the connection, as a server that is down. */
  hangUp?: boolean;
}

export interface ReceivedItem {
  headers: { type: string; filename?: string; [name: string]: unknown };
  /** Parsed where it is JSON; absent when it was written to a file. */
  payload?: unknown;
  /** Where the attachment lies, from the folder of the reports. */
  file?: string;
}

/** One report, or what else the client sends in one piece. */
export interface ReceivedEnvelope {
  headers: Record<string, unknown>;
  items: ReceivedItem[];
}

export interface ReceivedEvent {
  event: string;
  properties: Record<string, unknown>;
  [name: string]: unknown;
}
