// What the updater tells the page, and what came of moving the application.

export type UpdateFailureReason =
  | 'readOnlyVolume'
  | 'authorizationDenied'
  | 'authorizationFailed'
  | 'network'
  /** It was downloaded, but the next start still ran the older version. */
  | 'installFailed'
  | 'generic';

/** What started the work that a status is about. */
export type UpdateSource = 'launch' | 'manual' | 'periodic';

export interface UpdateStatus {
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'updated' | 'error';
  /** The version that the status is about. */
  version?: string;
  /** In whole percent, while it downloads. */
  downloadProgress?: number;
  /** Of an available version: the user cancelled its download, so it is downloaded only when they ask for it. */
  isCancelled?: boolean;
  source: UpdateSource;
  /** Of an error. */
  reason?: UpdateFailureReason;
}

export type RelocationResult =
  | { ok: true; destination: string }
  | { ok: false; reason: 'notSupported' | 'error'; message: string }
  | { ok: false; reason: 'destinationExists'; destination: string };
