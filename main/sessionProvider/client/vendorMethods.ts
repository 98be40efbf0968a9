// The harness's own features, reached through vendor requests: sign-in status and single sign-on, imports, folder
// trust, probes, steering, compaction, memory, resources, feedback, titles, model thinking. Every answer is checked
// before it reaches the caller.
import type { SessionConfigOption } from '@agentclientprotocol/sdk';
import type { z } from 'zod';
import { errorMessage, InvalidResultError, SsoError, ssoErrorFrom } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  isListResourcesSupported,
  isMemoryStatusSupported,
  isModelThinkingSupported,
  isSetMemoryEnabledSupported,
} from '@/shared/acp/capabilities';
import {
  authStatusResultSchema,
  compactAbortResultSchema,
  compactResultSchema,
  importApplyResultSchema,
  importDiscoverySchema,
  isProbeMcpServerResult,
  listResourcesResultSchema,
  memoryStatusResultSchema,
  modelThinkingResultSchema,
  pathTrustInfoSchema,
  setMemoryEnabledResultSchema,
  ssoAwaitResultSchema,
  ssoBeginResultSchema,
  ssoCredentialResultSchema,
  ssoSelectOrgResultSchema,
  steerResultSchema,
  submitFeedbackResultSchema,
  type AuthStatusInfo,
  type CompactAbortResult,
  type CompactResult,
  type ImportApplyResult,
  type ImportDiscovery,
  type ImportSelection,
  type ListResourcesResult,
  type PathTrustDecision,
  type PathTrustInfo,
  type ProbeMcpServerResult,
  type SsoAwaitResult,
  type SsoBeginResult,
  type SsoCredential,
  type SsoSelectOrgResult,
  type SteerResult,
  type SubmitFeedbackResult,
} from '@/shared/acp/results';
import * as vendor from '@/shared/acp/vendor';
import type { JsonRecord, MemoryStatus, ModelThinkingResult, SetMemoryEnabledResult } from '../types';
import type { HarnessConnection } from './harnessConnection';

const log = createLogger('acp');

const PROVIDER = 'acpSessionProvider';

/** The checked answer, or an error that names the operation, the method and the first thing that is wrong. */
function checkResult<T>(op: string, method: string, answer: unknown, schema: z.ZodType<T>): T {
  const parsed = schema.safeParse(answer);
  if (parsed.success) return parsed.data;
  const problem = parsed.error.issues[0]?.message ?? 'unexpected shape';
  throw new InvalidResultError(`[${PROVIDER}] ${op}: invalid result from ${method} (${problem})`);
}

const MEMORY_UNSUPPORTED_STATUS: MemoryStatus = {
  supported: false,
  canToggle: false,
  featureEnabled: false,
  sessionOverride: null,
  sessionActive: false,
  stores: [],
};

export abstract class HarnessVendorMethods {
  protected abstract readonly harness: HarnessConnection;
  /** The calls of single sign-ons that are not answered yet. */
  private readonly ssoCalls = new Set<{ requestId: unknown; reject(error: Error): void }>();

  /** For what works before any session exists: starts the harness when needed. */
  private async request(method: string, params: JsonRecord = {}): Promise<unknown> {
    return (await this.harness.connect()).extMethod(method, params);
  }

  private async checkedRequest<T>(op: string, method: string, params: JsonRecord, schema: z.ZodType<T>): Promise<T> {
    return checkResult(op, method, await this.request(method, params), schema);
  }

  /** For what follows an open session. */
  private async extMethodResult<T>(op: string, method: string, params: JsonRecord, schema: z.ZodType<T>): Promise<T> {
    return checkResult(op, method, await this.harness.requireConnection().extMethod(method, params), schema);
  }

  // ---- Signing in

  private get ssoSupported(): boolean {
    return (
      this.harness.ssoAdvertised || this.harness.authMethods.some(({ id }) => id.startsWith(vendor.AUTH_METHOD_SSO))
    );
  }

  /** Never fails: a harness that can't be asked gives "unknown". */
  async getAuthStatus(): Promise<AuthStatusInfo> {
    const info = (status: AuthStatusInfo['status'], error?: string): AuthStatusInfo => ({
      status,
      authMethods: this.harness.authMethods,
      ssoSupported: this.ssoSupported,
      ...(error !== undefined && { harnessStartupError: error }),
    });
    try {
      const answer = await this.request(vendor.EXT_AUTH_STATUS_METHOD);
      const parsed = authStatusResultSchema.safeParse(answer);
      if (parsed.success) return info(parsed.data.authenticated ? 'authenticated' : 'unauthenticated');
      log.warn(`[${PROVIDER}] auth_status: unexpected payload ${JSON.stringify(answer)}`);
      return info('unknown');
    } catch (error) {
      log.warn(`[${PROVIDER}] auth_status: query failed`, error);
      return info('unknown', this.harness.harnessStartupError);
    }
  }

  private async ssoRequest<T>(op: string, method: string, params: JsonRecord, schema: z.ZodType<T>): Promise<T> {
    const call = { requestId: params.requestId, reject: (_error: Error) => {} };
    const cancelled = new Promise<never>((_resolve, reject) => (call.reject = reject));
    this.ssoCalls.add(call);
    try {
      return await Promise.race([this.checkedRequest(op, method, params, schema), cancelled]);
    } catch (error) {
      throw ssoErrorFrom(error);
    } finally {
      this.ssoCalls.delete(call);
    }
  }

  ssoBegin(region?: string): Promise<SsoBeginResult> {
    return this.ssoRequest('ssoBegin', vendor.EXT_SSO_BEGIN_METHOD, region ? { region } : {}, ssoBeginResultSchema);
  }

  ssoAwait(requestId: string): Promise<SsoAwaitResult> {
    return this.ssoRequest('ssoAwait', vendor.EXT_SSO_AWAIT_METHOD, { requestId }, ssoAwaitResultSchema);
  }

  ssoSelectOrg(requestId: string, orgId: string): Promise<SsoSelectOrgResult> {
    return this.ssoRequest(
      'ssoSelectOrg',
      vendor.EXT_SSO_SELECT_ORG_METHOD,
      { requestId, orgId },
      ssoSelectOrgResultSchema,
    );
  }

  async getSsoCredential(): Promise<SsoCredential> {
    const method = vendor.EXT_SSO_CREDENTIAL_METHOD;
    await this.harness.connect();
    if (!this.harness.ssoCredentialAdvertised) throw new Error(`harness did not advertise ${method}`);
    return this.ssoRequest('getSsoCredential', method, {}, ssoCredentialResultSchema);
  }

  /** Best effort. Ends the calls of that flow which the harness leaves open: they would keep every restart away. */
  async ssoCancel(requestId: string): Promise<void> {
    const open = [...this.ssoCalls].filter((call) => call.requestId === requestId);
    try {
      await this.request(vendor.EXT_SSO_CANCEL_METHOD, { requestId });
    } catch (error) {
      log.warn(`[${PROVIDER}] sso_cancel: failed`, error);
    }
    for (const call of open) call.reject(new SsoError('SSO_REQUEST_NOT_FOUND', 'The sign-in was cancelled.'));
  }

  // ---- Onboarding, folder trust, MCP servers

  async setOnboardingFlag(seenAt: string): Promise<void> {
    await this.request(vendor.EXT_SET_ONBOARDING_FLAG_METHOD, { seenAt });
  }

  importDiscover(): Promise<ImportDiscovery> {
    return this.checkedRequest('importDiscover', vendor.EXT_IMPORT_DISCOVER_METHOD, {}, importDiscoverySchema);
  }

  importApply({ skills, mcpServers }: ImportSelection): Promise<ImportApplyResult> {
    return this.checkedRequest(
      'importApply',
      vendor.EXT_IMPORT_APPLY_METHOD,
      { skills, mcpServers },
      importApplyResultSchema,
    );
  }

  getPathTrust(path: string): Promise<PathTrustInfo> {
    return this.checkedRequest('getPathTrust', vendor.EXT_GET_PATH_TRUST_METHOD, { path }, pathTrustInfoSchema);
  }

  setPathTrust(path: string, decision: PathTrustDecision): Promise<PathTrustInfo> {
    return this.checkedRequest(
      'setPathTrust',
      vendor.EXT_SET_PATH_TRUST_METHOD,
      { path, decision },
      pathTrustInfoSchema,
    );
  }

  async probeMcpServer(server: JsonRecord, serverName: string, skipAuth?: boolean): Promise<ProbeMcpServerResult> {
    const answer = await this.request(vendor.EXT_PROBE_MCP_SERVER_METHOD, { server, serverName, skipAuth });
    if (isProbeMcpServerResult(answer)) return answer;
    throw new Error(`probe_mcp_server returned an unexpected payload: ${JSON.stringify(answer)}`);
  }

  // ---- An open session

  /** The request carries text only. */
  steer(sessionId: string, prompt: string, _attachments?: unknown[]): Promise<SteerResult> {
    return this.extMethodResult('steer', vendor.EXT_STEERING_METHOD, { sessionId, prompt }, steerResultSchema);
  }

  compact(sessionId: string, instructions?: string): Promise<CompactResult> {
    const params = { sessionId, ...(instructions && { instructions }) } satisfies vendor.CompactParams;
    return this.extMethodResult('compact', vendor.EXT_COMPACT_METHOD, params, compactResultSchema);
  }

  abortCompaction(sessionId: string): Promise<CompactAbortResult> {
    return this.extMethodResult(
      'abortCompaction',
      vendor.EXT_COMPACT_ABORT_METHOD,
      { sessionId },
      compactAbortResultSchema,
    );
  }

  async getMemoryStatus(sessionId: string): Promise<MemoryStatus> {
    if (!isMemoryStatusSupported(this.harness.agentCapabilities)) return MEMORY_UNSUPPORTED_STATUS;
    const method = vendor.EXT_MEMORY_STATUS_METHOD;
    const status = await this.extMethodResult('getMemoryStatus', method, { sessionId }, memoryStatusResultSchema);
    return { ...status, supported: true, canToggle: isSetMemoryEnabledSupported(this.harness.agentCapabilities) };
  }

  async setMemoryEnabled(sessionId: string, enabled: boolean): Promise<SetMemoryEnabledResult> {
    if (!isSetMemoryEnabledSupported(this.harness.agentCapabilities)) return { supported: false, sessionId, enabled };
    const params = { sessionId, enabled };
    const method = vendor.EXT_SET_MEMORY_ENABLED_METHOD;
    const result = await this.extMethodResult('setMemoryEnabled', method, params, setMemoryEnabledResultSchema);
    return { ...result, supported: true };
  }

  async listResources(): Promise<ListResourcesResult> {
    if (!isListResourcesSupported(this.harness.agentCapabilities)) return { supported: false, resources: [] };
    const method = vendor.EXT_LIST_RESOURCES_METHOD;
    const result = await this.extMethodResult('listResources', method, {}, listResourcesResultSchema);
    return { ...result, supported: true };
  }

  async submitFeedback(
    sessionId: string,
    sentiment: vendor.FeedbackParams['sentiment'],
    reason?: string,
  ): Promise<SubmitFeedbackResult> {
    const params = { sessionId, sentiment, ...(reason && { reason }) } satisfies vendor.FeedbackParams;
    try {
      return await this.extMethodResult(
        'submitFeedback',
        vendor.EXT_FEEDBACK_METHOD,
        params,
        submitFeedbackResultSchema,
      );
    } catch (error) {
      // Only the message: the rest of a refusal is of no use to whoever rated an answer.
      throw new Error(errorMessage(error));
    }
  }

  async setSessionTitle(sessionId: string, title: string): Promise<void> {
    const params = { sessionId, title } satisfies vendor.SetSessionTitleParams;
    await this.harness.requireConnection().extMethod(vendor.EXT_SET_SESSION_TITLE_METHOD, params);
  }

  readModelThinking(sessionId: string): Promise<ModelThinkingResult | undefined> {
    return this.modelThinking('readModelThinking', vendor.EXT_GET_MODEL_THINKING_METHOD, { sessionId });
  }

  setModelThinking(sessionId: string, modelId: string, value: string): Promise<ModelThinkingResult | undefined> {
    const params = { sessionId, modelId, value } satisfies vendor.SetModelThinkingParams;
    return this.modelThinking('setModelThinking', vendor.EXT_SET_MODEL_THINKING_METHOD, params);
  }

  private async modelThinking(
    op: string,
    method: string,
    params: JsonRecord,
  ): Promise<ModelThinkingResult | undefined> {
    if (!isModelThinkingSupported(this.harness.agentCapabilities)) return undefined;
    const { configOptions } = await this.extMethodResult(op, method, params, modelThinkingResultSchema);
    return { configOptions: configOptions as SessionConfigOption[] };
  }
}
