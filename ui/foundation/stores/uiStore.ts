// The state of the window itself: theme, current mode, collapsed sidebars, open overlays. Only the theme and the mode
// survive a reload. `public/themeBoot.js` applies the same rules for the theme before the first paint.
import { create } from 'zustand';
import { type AppMode, sessionScopeSchema } from '@/shared/types/session';
import { isDevBuild } from '../devBuild';
import { keepStored, readStored } from '../storedRecord';

export type ResolvedTheme = 'light' | 'dark';
export type ThemePreference = ResolvedTheme | 'system';

export const THEME_STORAGE_KEY = 'vexel-theme';

/** After a reload, such as after a crash, the user continues to type where they were. */
const MODE_KEY = 'appMode';
/** Undefined until the mode has been chosen for the first time since the window was opened. */
export const chosenAppMode = (): AppMode | undefined => readStored(MODE_KEY, sessionScopeSchema, sessionStorage);

export interface BugReportPrefill {
  message: string;
  reportType: 'feedback' | 'bug';
}

function readThemePreference(): ThemePreference {
  try {
    const stored = localStorage.getItem(THEME_STORAGE_KEY);
    return stored === 'light' || stored === 'dark' ? stored : 'system';
  } catch {
    return 'system';
  }
}

function writeThemePreference(theme: ThemePreference): void {
  try {
    localStorage.setItem(THEME_STORAGE_KEY, theme);
  } catch {
    // Without storage, the choice lasts until the page is reloaded.
  }
}

function readSystemAppearance(): ResolvedTheme {
  try {
    return matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  } catch {
    return 'dark';
  }
}

const resolveTheme = (preference: ThemePreference, system: ResolvedTheme): ResolvedTheme =>
  preference === 'system' ? system : preference;

/**
 * Changes the whole page in one frame. Elements with colour transitions would otherwise briefly show the previous
 * theme.
 */
export function applyThemeToDocument(theme: ResolvedTheme): void {
  const root = document.documentElement;
  root.toggleAttribute('data-theme-changes', true);
  root.classList.toggle('dark', theme === 'dark');
  // Reading a style makes the browser apply the new colours while transitions are off.
  void getComputedStyle(root).color;
  root.removeAttribute('data-theme-changes');
}

interface UiState {
  themePreference: ThemePreference;
  /** The operating system's appearance. */
  systemAppearance: ResolvedTheme;
  /** The theme that is actually shown. */
  resolvedTheme: ResolvedTheme;
  activeAppMode: AppMode;
  sidebarCollapsed: Record<AppMode, boolean>;
  /** Keyed by mode and section: whether the section shows all of its entries. */
  sidebar: { seeMoreOpen: Record<string, boolean> };
  bugReportOpen: boolean;
  bugReportPrefill: BugReportPrefill | undefined;
  searchOpen: boolean;

  setTheme(theme: ThemePreference): void;
  toggleTheme(): void;
  setSystemAppearance(appearance: ResolvedTheme): void;
  setActiveAppMode(mode: AppMode): void;
  setSidebarCollapsed(mode: AppMode, collapsed: boolean): void;
  toggleSeeMoreOpen(key: string): void;
  setSeeMoreOpen(key: string, open: boolean): void;
  openBugReport(prefill?: BugReportPrefill): void;
  setBugReportOpen(open: boolean): void;
  setSearchOpen(open: boolean): void;
}

export const useUiStore = create<UiState>()((set, get) => {
  const themePreference = readThemePreference();
  const systemAppearance = readSystemAppearance();
  const resolvedTheme = resolveTheme(themePreference, systemAppearance);
  applyThemeToDocument(resolvedTheme);

  return {
    themePreference,
    systemAppearance,
    resolvedTheme,
    activeAppMode: chosenAppMode() ?? 'chat',
    sidebarCollapsed: { chat: false, design: false, code: false },
    sidebar: { seeMoreOpen: {} },
    bugReportOpen: false,
    bugReportPrefill: undefined,
    searchOpen: false,

    setTheme(theme) {
      const resolved = resolveTheme(theme, get().systemAppearance);
      applyThemeToDocument(resolved);
      writeThemePreference(theme);
      set({ themePreference: theme, resolvedTheme: resolved });
    },
    toggleTheme: () => get().setTheme(get().resolvedTheme === 'dark' ? 'light' : 'dark'),
    setSystemAppearance(appearance) {
      if (get().themePreference !== 'system') return set({ systemAppearance: appearance });
      applyThemeToDocument(appearance);
      set({ systemAppearance: appearance, resolvedTheme: appearance });
    },
    setActiveAppMode(mode) {
      const activeAppMode = mode === 'design' && !isDevBuild ? 'chat' : mode;
      keepStored(MODE_KEY, activeAppMode, sessionStorage);
      set({ activeAppMode });
    },
    setSidebarCollapsed: (mode, collapsed) =>
      set(({ sidebarCollapsed }) => ({ sidebarCollapsed: { ...sidebarCollapsed, [mode]: collapsed } })),
    toggleSeeMoreOpen: (key) => get().setSeeMoreOpen(key, !get().sidebar.seeMoreOpen[key]),
    setSeeMoreOpen: (key, open) =>
      set(({ sidebar }) => ({ sidebar: { ...sidebar, seeMoreOpen: { ...sidebar.seeMoreOpen, [key]: open } } })),
    openBugReport: (prefill = { message: '', reportType: 'feedback' }) =>
      set({ bugReportOpen: true, bugReportPrefill: prefill }),
    setBugReportOpen: (open) =>
      set(open ? { bugReportOpen: true } : { bugReportOpen: false, bugReportPrefill: undefined }),
    setSearchOpen: (open) => set({ searchOpen: open }),
  };
});
