// Manages the open tabs of each mode and the active tab. It stores only ids and reads the records from the store each
// time. Callers may pass the application's id of a session or the agent's; tabs always use the application's.
import { createLogger } from '@/main/core/logging';
import type { PlatformStore } from '@/main/core/platformHost';
import { newSessionRecord } from '@/main/sessions/sessionRecord';
import type { SessionStore } from '@/main/sessions/sessionStore';
import type { UnsentPrompts } from '@/main/sessions/unsentPrompts';
import {
  APP_MODES,
  DEFAULT_APP_MODE,
  isAppMode,
  isSessionId,
  LEGACY_CODE_MODE,
  type Session,
  type SessionScope,
} from '@/shared/types/session';
import { sortSessionsPinnedFirst } from '@/shared/utils/sessionOrder';
import { isRecord } from '@/shared/utils/unknownValues';

const log = createLogger('sessionManager');

const OPEN_TABS_KEY = 'vexel.openTabs';
const ACTIVE_TAB_KEY = 'vexel.activeTab';
const ACTIVE_SCOPE_KEY = 'vexel.activeScope';

/** What to show after a tab was closed. */
export interface ClosedTab {
  switchToId?: string;
}

const textList = (value: unknown): string[] =>
  Array.isArray(value) && value.every((item) => typeof item === 'string') ? value : [];

export class SessionManager {
  private readonly tabsPerScope: Record<SessionScope, string[]> = { chat: [], design: [], code: [] };
  private readonly activePerScope: Partial<Record<SessionScope, string>> = {};
  private scope: SessionScope = DEFAULT_APP_MODE;
  /** When the user chose what each mode shows, and which mode is shown. */
  private readonly chosenAt: Partial<Record<SessionScope | 'mode', number>> = {};
  /** The sessions deleted since startup. An outdated list in the page may still refer to them. */
  private readonly deleted = new Set<string>();

  constructor(
    private readonly store: SessionStore,
    private readonly platformStore: PlatformStore,
    private readonly unsentPrompts: UnsentPrompts,
  ) {}

  // ---- Open tabs

  get activeScope(): SessionScope {
    return this.scope;
  }

  get activeSessionId(): string | undefined {
    return this.activePerScope[this.scope];
  }

  get tabs(): string[] {
    return this.tabsForScope(this.scope);
  }

  tabsForScope(scope: SessionScope): string[] {
    return [...this.tabsPerScope[scope]];
  }

  activeSessionIdForScope(scope: SessionScope): string | undefined {
    return this.activePerScope[scope];
  }

  findScopeForSessionId(id: string): SessionScope | undefined {
    return APP_MODES.find((scope) => this.tabsPerScope[scope].includes(id) || this.activePerScope[scope] === id);
  }

  hasTabs(): boolean {
    return APP_MODES.some((scope) => this.tabsPerScope[scope].length > 0);
  }

  setActiveScope(scope: SessionScope): void {
    this.chosenAt.mode = performance.now();
    this.scope = scope;
    this.persistTabState();
  }

  // ---- Finding records

  async getActiveSession(): Promise<Session | null> {
    const id = this.activeSessionId;
    return id === undefined ? null : this.store.get(id);
  }

  /**
   * Finds a session by the application's id or the agent's. If the text is one record's own id and another record's
   * agent id, the second record is the real session. The first one is a placeholder, which is deleted if it is empty.
   */
  async resolveSessionByAnyId(id: string): Promise<Session | null> {
    const own = await this.store.get(id);
    if (own?.acpSessionId === id) return own;
    const bound = own ? await this.findIndexed(id) : await this.store.findByAcpSessionId(id);
    if (!bound || bound.id === own?.id) return own;
    if (own && own.messages.length === 0 && !own.acpSessionId) await this.store.delete(own.id);
    return bound;
  }

  /**
   * Searches only the list. Reading every file takes long, and is only worth it if no record has this text as its own
   * id.
   */
  private async findIndexed(acpSessionId: string): Promise<Session | null> {
    const meta = this.store.listMeta().find((candidate) => candidate.acpSessionId === acpSessionId);
    return meta ? this.store.get(meta.id) : null;
  }

  /** Returns the id unchanged if no session is found. */
  async resolveFileId(id: string): Promise<string> {
    if (this.findScopeForSessionId(id)) return id;
    return (await this.resolveSessionByAnyId(id))?.id ?? id;
  }

  // ---- Opening and creating

  /**
   * Adds the tab if necessary, makes it the active tab of its mode, and switches to that mode. `time` is when the user
   * chose the session: opening or creating it may take long, and must not replace a later choice.
   */
  activate({ id, scope }: Pick<Session, 'id' | 'scope'>, time = performance.now()): void {
    this.addTab(scope, id);
    if (this.choose(scope, time)) {
      this.closePredecessorRunTab(scope, id);
      this.activePerScope[scope] = id;
    }
    if (this.choose('mode', time)) this.scope = scope;
    this.persistTabState();
  }

  /** Call this when the agent of a session asks the user something. If they have closed the chat, it is listed again. */
  reopenChat(id: string): void {
    if (this.store.findMetaSync(id)?.scope !== 'chat' || this.isScheduledRun(id)) return;
    this.addTab('chat', id);
    this.persistTabState();
  }

  private addTab(scope: SessionScope, id: string): void {
    const tabs = this.tabsPerScope[scope];
    if (!tabs.includes(id)) this.tabsPerScope[scope] = [...tabs, id];
  }

  /** Returns false if there was a later choice. */
  private choose(what: SessionScope | 'mode', time: number): boolean {
    if (time < (this.chosenAt[what] ?? 0)) return false;
    this.chosenAt[what] = time;
    return true;
  }

  /**
   * The tab bar doesn't show runs of scheduled tasks, so the tab of a run is closed as soon as another one becomes
   * active.
   */
  private closePredecessorRunTab(scope: SessionScope, nextId: string | undefined): void {
    const previous = this.activePerScope[scope];
    if (previous === undefined || previous === nextId || !this.isScheduledRun(previous)) return;
    this.removeTab(scope, previous);
  }

  private isScheduledRun(id: string): boolean {
    return this.store.findMetaSync(id)?.scheduledRun !== undefined;
  }

  private removeTab(scope: SessionScope, id: string): void {
    this.tabsPerScope[scope] = this.tabsPerScope[scope].filter((other) => other !== id);
  }

  /** Returns null if the session could not be stored. */
  async newSession(scope: SessionScope, given: Partial<Session>): Promise<Session | null> {
    const time = performance.now();
    const draft = this.store.create({ scope, ...given });
    const session = await this.store.save(draft);
    if (session) this.activate(session, time);
    else this.store.evict(draft.id);
    return session;
  }

  async openSession(id: string, { recreateIfMissing = true, time = performance.now() } = {}): Promise<Session | null> {
    let session = await this.resolveSessionByAnyId(id);
    if (!session && recreateIfMissing && !this.deleted.has(id)) session = await this.recreateMissingSession(id);
    if (session) this.activate(session, time);
    return session;
  }

  /**
   * Creates a new record with the same id for a session whose file is gone. It keeps the fields that the list still
   * contains, because they are needed to find the agent's log of the conversation. Never replaces an existing file.
   */
  private async recreateMissingSession(id: string): Promise<Session> {
    if (!isSessionId(id)) throw new Error(`Not a session id: ${JSON.stringify(id)}`);
    if ((await this.store.readSessionJson(id)) !== null) {
      throw new Error('This conversation could not be read from the disk. Restart the application to try again.');
    }
    const scope = this.findScopeForSessionId(id) ?? 'chat';
    const record = newSessionRecord({ scope, codeMode: LEGACY_CODE_MODE, ...this.store.findMetaSync(id), id });
    return (await this.store.save(record)) ?? record;
  }

  /** Deactivates the mode's current tab, so that the next prompt begins a new session. */
  startNewChat(scope: SessionScope): void {
    this.chosenAt[scope] = performance.now();
    this.closePredecessorRunTab(scope, undefined);
    delete this.activePerScope[scope];
    this.persistTabState();
  }

  // ---- Closing and deleting

  async closeTab(id: string): Promise<ClosedTab> {
    return this.closeTabByFileId(await this.resolveFileId(id));
  }

  /** `tabBar` contains the tabs in the order in which the user saw them. */
  private closeTabByFileId(id: string, tabBar = this.tabBarAround(id)): ClosedTab {
    const scope = APP_MODES.find((candidate) => this.tabsPerScope[candidate].includes(id));
    if (!scope) return {};
    this.removeTab(scope, id);
    const wasActive = this.activePerScope[scope] === id;
    if (wasActive) delete this.activePerScope[scope];
    this.persistTabState();
    if (!wasActive) return {};
    const position = tabBar.indexOf(id);
    const isVisible = (other: string) => this.tabsPerScope[scope].includes(other) && !this.isScheduledRun(other);
    const switchToId = tabBar.slice(position).find(isVisible) ?? tabBar.slice(0, position).findLast(isVisible);
    return switchToId === undefined ? {} : { switchToId };
  }

  /** Returns the tabs of the same mode in the order in which the tab bar shows them. */
  private tabBarAround(id: string): string[] {
    const scope = this.findScopeForSessionId(id);
    const tabs = scope ? this.tabsPerScope[scope] : [];
    const metas = tabs.flatMap((tab) => this.store.findMetaSync(tab) ?? []);
    const sorted = sortSessionsPinnedFirst(metas).map((meta) => meta.id);
    return [...sorted, ...tabs.filter((tab) => !sorted.includes(tab))];
  }

  /** Deletes the record and then closes its tab. If deleting fails, the tab stays open. */
  async deleteSessionTab(id: string): Promise<ClosedTab> {
    const fileId = await this.resolveFileId(id);
    const tabBar = this.tabBarAround(fileId);
    await this.store.delete(fileId);
    this.deleted.add(fileId);
    this.unsentPrompts.removeComposer(fileId);
    return this.closeTabByFileId(fileId, tabBar);
  }

  // ---- Across restarts

  persistTabState(): void {
    const writes = [
      this.platformStore.set(OPEN_TABS_KEY, { ...this.tabsPerScope }),
      this.platformStore.set(ACTIVE_TAB_KEY, { ...this.activePerScope }),
      this.platformStore.set(ACTIVE_SCOPE_KEY, this.scope),
    ];
    Promise.all(writes).catch((error: unknown) => log.warn('the open tabs could not be stored', error));
  }

  /**
   * Restores the tabs that were open at the last exit and whose sessions still exist. Returns whether there are any.
   * Writes nothing.
   */
  async restoreTabState(): Promise<boolean> {
    const openTabs = this.platformStore.get(OPEN_TABS_KEY);
    const activeTab = this.platformStore.get(ACTIVE_TAB_KEY);
    if (!isRecord(openTabs)) {
      // Older versions stored a single list for all modes.
      return this.restoreScope(this.scope, openTabs, activeTab);
    }
    for (const scope of APP_MODES) {
      await this.restoreScope(scope, openTabs[scope], isRecord(activeTab) ? (activeTab[scope] ?? null) : undefined);
    }
    const activeScope = this.platformStore.get(ACTIVE_SCOPE_KEY);
    if (isAppMode(activeScope)) this.scope = activeScope;
    else if (this.activeSessionId === undefined) {
      this.scope = APP_MODES.find((scope) => this.activePerScope[scope] !== undefined) ?? this.scope;
    }
    return this.hasTabs();
  }

  /** If the stored active tab is null, the user was beginning a new session. */
  private async restoreScope(scope: SessionScope, storedTabs: unknown, storedActive: unknown): Promise<boolean> {
    const tabs: string[] = [];
    for (const id of new Set(textList(storedTabs))) {
      const record = this.store.findMetaSync(id) ?? (await this.store.get(id));
      if (record && !record.scheduledRun) tabs.push(id);
    }
    this.tabsPerScope[scope] = tabs;
    const active = tabs.find((id) => id === storedActive) ?? tabs[0];
    if (active !== undefined && storedActive !== null) this.activePerScope[scope] = active;
    return tabs.length > 0;
  }
}
