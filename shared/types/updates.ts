// Status of the updater, and the result of moving the application.

export type UpdateFailureReason =
  | 'readOnlyVolume'
  | 'authorizationDenied'
  | 'authorizationFailed'
  | 'network'
  | 'diskFull'
  /** The update was downloaded, but the application still had the old version after the next startup. */
  | 'installFailed'
  | 'generic';

/** What triggered the work that a status describes. */
export type UpdateSource = 'launch' | 'manual' | 'periodic';

export interface UpdateStatus {
  status: 'idle' | 'checking' | 'available' | 'downloading' | 'downloaded' | 'updated' | 'error';
  /** The version that the status refers to. */
  version?: string;
  /** Whole percent while a download is running. */
  downloadProgress?: number;
  /** Set for an available version if the user cancelled its download. It is then only downloaded on request. */
  isCancelled?: boolean;
  source: UpdateSource;
  /** Set if `status` is "error". */
  reason?: UpdateFailureReason;
}

export type RelocationResult =
  | { ok: true; destination: string }
  | { ok: false; reason: 'notSupported' | 'error'; message: string }
  | { ok: false; reason: 'destinationExists'; destination: string };
