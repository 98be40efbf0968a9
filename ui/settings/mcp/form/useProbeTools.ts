// Discovers the tools of the server in the form. A probe runs the command or sends the secrets to the URL, so it must
// not start while the user is still typing.
import { useEffect, useLayoutEffect, useState } from 'react';
import type { ProbeMcpServerResult } from '@/shared/acp/results';
import { classifyProbeResult } from '@/shared/mcp/probe';
import { harnessMcpSafeIdSchema } from '@/shared/mcp/servers';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { useHarnessMcpStore } from '@/ui/foundation/stores/harnessMcpStore';
import type { McpServerFormState } from './formState';
import { buildServerConfig, deriveCacheKey, deriveCredentialsKey } from './probeConfig';

export interface ProbeToolsSnapshot {
  state: 'idle' | 'probing' | 'ready' | 'needs-auth' | 'error';
  error: string | null;
  tools: ProbeMcpServerResult['tools'];
}

const IDLE_SNAPSHOT: ProbeToolsSnapshot = { state: 'idle', error: null, tools: [] };
const DRAFT_SERVER_ID = '__draft__';

function snapshotFromResult(result: ProbeMcpServerResult): ProbeToolsSnapshot {
  const state = classifyProbeResult(result);
  return state === 'ok'
    ? { state: 'ready', error: null, tools: result.tools }
    : { state, error: result.error, tools: [] };
}

/** The main process adds the stored secrets of this id to the probe. A new server must not get those of a saved one. */
function probeIdOf({ isNew, id }: McpServerFormState): string {
  if (!isNew) return id;
  const saved = useHarnessMcpStore.getState().view?.servers ?? [];
  const isUsable = harnessMcpSafeIdSchema.safeParse(id).success;
  return !isUsable || saved.some((server) => server.id === id || server.id === id.trim()) ? DRAFT_SERVER_ID : id;
}

class ToolProbe {
  private mounted = false;
  private key: string | null;
  private cached: ProbeToolsSnapshot | null = null;
  /** The secrets that the last probe sent. */
  private credentials = '';
  private inFlight = false;
  /** A probe of the current transport was requested while another one was running. */
  private waiting = false;
  /** The transport has changed since it was last probed, or since the user left its field. */
  private edited = false;
  /** The transport changed while a probe was running, so the user is still waiting for a result. */
  private overtaken = false;

  constructor(
    private form: McpServerFormState,
    private readonly show: (snapshot: ProbeToolsSnapshot) => void,
  ) {
    this.key = deriveCacheKey(form);
  }

  follow(form: McpServerFormState): void {
    const becameSelected = form.directToolsMode === 'selected' && this.form.directToolsMode !== 'selected';
    const key = deriveCacheKey(form);
    this.form = form;
    if (key !== this.key) {
      this.key = key;
      this.cached = null;
      this.waiting = false;
      this.edited = true;
      if (this.inFlight) this.overtaken = true;
      else this.show(IDLE_SNAPSHOT);
    }
    this.forgetOutdatedRefusal();
    if (becameSelected) this.request();
  }

  /**
   * After the server has refused the secrets, the form offers no "Retry". Once the user has changed them, this makes
   * another probe possible.
   */
  private forgetOutdatedRefusal(): void {
    if (this.cached?.state !== 'needs-auth' || this.credentials === deriveCredentialsKey(this.form)) return;
    this.cached = null;
    this.show(IDLE_SNAPSHOT);
  }

  urlLeft(): void {
    if (this.edited && (this.form.directToolsMode === 'selected' || this.overtaken)) this.request();
    this.edited = false;
  }

  request({ force = false } = {}): void {
    if (this.inFlight) this.waiting = true;
    else if (this.key === null) this.show(IDLE_SNAPSHOT);
    else if (this.cached && !force) this.show(this.cached);
    else void this.run();
  }

  private async run(): Promise<void> {
    const { key, form } = this;
    this.inFlight = true;
    this.credentials = deriveCredentialsKey(form);
    this.waiting = this.edited = this.overtaken = false;
    this.show({ ...IDLE_SNAPSHOT, state: 'probing' });
    const { snapshot, answered } = await ipc
      .probeMcpServer({ serverId: probeIdOf(form), server: buildServerConfig(form) })
      .then(
        (result) => ({ snapshot: snapshotFromResult(result), answered: true }),
        (error: unknown) => ({
          snapshot: { ...IDLE_SNAPSHOT, state: 'error' as const, error: errorMessage(error) },
          answered: false,
        }),
      );
    this.inFlight = false;
    if (!this.mounted) return;
    if (key === this.key) {
      if (answered) this.cached = snapshot;
      this.show(snapshot);
      this.forgetOutdatedRefusal();
    } else if (this.waiting) this.request();
    else this.show(IDLE_SNAPSHOT);
  }

  /** Returns a function to call on unmount. Late answers then start nothing more. */
  mount(): () => void {
    this.mounted = true;
    return () => void (this.mounted = false);
  }
}

export function useProbeTools(form: McpServerFormState) {
  const [snapshot, setSnapshot] = useState(IDLE_SNAPSHOT);
  const [probe] = useState(() => new ToolProbe(form, setSnapshot));
  useEffect(() => probe.mount(), [probe]);
  useLayoutEffect(() => probe.follow(form), [probe, form]);
  return {
    snapshot,
    discover: () => probe.request(),
    retry: () => probe.request({ force: true }),
    urlLeft: () => probe.urlLeft(),
  };
}

export type ProbeTools = ReturnType<typeof useProbeTools>;
