// The features of a local agent that don't need an open session (sign-in status, single sign-on, imports, folder trust,
// MCP probes), and its memory and resources. They use vendor requests, whose responses are validated here.
import type { z } from 'zod';
import { SsoError, ssoErrorFrom, unansweredLevel } from '@/main/core/errors';
import { createLogger } from '@/main/core/logging';
import {
  isListResourcesSupported,
  isMemoryStatusSupported,
  isSetMemoryEnabledSupported,
} from '@/shared/acp/capabilities';
import {
  authStatusResultSchema,
  importApplyResultSchema,
  importDiscoverySchema,
  isProbeMcpServerResult,
  listResourcesResultSchema,
  memoryStatusResultSchema,
  pathTrustInfoSchema,
  setMemoryEnabledResultSchema,
  ssoAwaitResultSchema,
  ssoBeginResultSchema,
  ssoCredentialResultSchema,
  ssoSelectOrgResultSchema,
  type AuthStatusInfo,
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
} from '@/shared/acp/results';
import * as vendor from '@/shared/acp/vendor';
import type { AcpConnection, JsonRecord, MemoryStatus, SetMemoryEnabledResult } from '../types';
import type { HarnessConnection } from './harnessConnection';
import { MEMORY_UNSUPPORTED_STATUS, ProviderBase } from './providerBase';

const log = createLogger('acp');

export abstract class HarnessVendorMethods extends ProviderBase {
  protected abstract readonly harness: HarnessConnection;
  /** The single sign-on calls that haven't been answered yet. */
  private readonly ssoCalls = new Set<{ requestId: unknown; reject(error: Error): void }>();

  /** For operations that work before a session exists: starts the agent if necessary. */
  private async request(method: string, params: JsonRecord = {}): Promise<unknown> {
    return (await this.harness.connect()).extMethod(method, params);
  }

  private async checkedRequest<T>(op: string, method: string, params: JsonRecord, schema: z.ZodType<T>): Promise<T> {
    return this.checkResult(op, method, await this.request(method, params), schema);
  }

  protected get connection(): AcpConnection | null {
    return this.harness.connection;
  }

  protected requireConnection(): AcpConnection {
    return this.harness.requireConnection();
  }

  // ---- Signing in

  private get ssoSupported(): boolean {
    return (
      this.harness.ssoAdvertised || this.harness.authMethods.some(({ id }) => id.startsWith(vendor.AUTH_METHOD_SSO))
    );
  }

  /** Never rejects: if the agent can't be reached, the status is "unknown". */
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
      log.warn(`[${this.providerName}] auth_status: unexpected payload`);
      return info('unknown');
    } catch (error) {
      log[unansweredLevel(error)](`[${this.providerName}] auth_status: query failed`, error);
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

  /** Never rejects. Also ends the calls that the agent leaves unanswered, because they would delay every restart. */
  async ssoCancel(requestId: string): Promise<void> {
    const open = [...this.ssoCalls].filter((call) => call.requestId === requestId);
    try {
      await this.request(vendor.EXT_SSO_CANCEL_METHOD, { requestId });
    } catch (error) {
      log.warn(`[${this.providerName}] sso_cancel: failed`, error);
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

  // ---- Memory and resources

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
}
