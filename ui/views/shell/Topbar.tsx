// The bar at the top of the window: logo, modes, and buttons for the whole application. Dragging it moves the window.
import { Moon, Sun } from 'lucide-react';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { rowStopProps, useRowFocus } from '@/ui/foundation/kit/useRowFocus';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import { MODE_TABLIST_TESTID, modeTabTestId } from '@/ui/foundation/telemetry/capture/testIds';
import { ReportEntry } from '../report/ReportEntry';
import { ScheduledTasksEntry } from '../scheduledTasks/ScheduledTasksEntry';
import { RestartQuestion, UpdateIndicator } from '../updates/UpdateIndicator';
import { MODE_LABEL, VISIBLE_APP_MODES } from './appModes';
import { Logo } from './Logo';
import { SettingsEntry } from './SettingsEntry';

/** Leaves room for the window buttons if the system draws them over the page's upper corners. */
const WINDOW_BUTTON_INSETS = {
  paddingLeft: 'max(8px, env(titlebar-area-x, 0px))',
  paddingRight: 'max(8px, 100vw - env(titlebar-area-x, 0px) - env(titlebar-area-width, 100vw))',
};

function ModeTabs() {
  const activeAppMode = useUiStore((state) => state.activeAppMode);
  const setActiveAppMode = useUiStore((state) => state.setActiveAppMode);
  const { stop, listProps } = useRowFocus(VISIBLE_APP_MODES, activeAppMode, { horizontal: true, noAutoScroll: true });
  return (
    <div
      {...listProps}
      // `listProps` marks the list as user content, but usage counts may include these labels.
      data-user-content={undefined}
      role="tablist"
      aria-label="App mode"
      data-testid={MODE_TABLIST_TESTID}
      className="app-no-drag flex rounded-full bg-selected p-0.5"
    >
      {VISIBLE_APP_MODES.map((mode) => (
        <button
          key={mode}
          type="button"
          role="tab"
          data-row={mode}
          {...rowStopProps(mode === stop)}
          data-testid={modeTabTestId(mode)}
          aria-selected={mode === activeAppMode}
          onClick={() => setActiveAppMode(mode)}
          className={cn(
            'rounded-full px-3.5 py-0.5 font-medium transition-colors',
            mode === activeAppMode
              ? 'bg-knob text-foreground shadow-sm'
              : 'text-muted-foreground hover:text-foreground',
          )}
        >
          {MODE_LABEL[mode]}
        </button>
      ))}
    </div>
  );
}

function ThemeToggle() {
  const dark = useUiStore((state) => state.resolvedTheme === 'dark');
  const toggleTheme = useUiStore((state) => state.toggleTheme);
  return (
    <IconButton
      icon={dark ? <Sun /> : <Moon />}
      label={dark ? 'Switch to light mode' : 'Switch to dark mode'}
      onClick={toggleTheme}
      className="app-no-drag size-7 p-0"
    />
  );
}

export function Topbar() {
  return (
    <header
      style={WINDOW_BUTTON_INSETS}
      className="app-drag grid h-12 shrink-0 grid-cols-[1fr_auto_1fr] items-center border-b bg-background [:has([data-covers-window])>&]:invisible"
    >
      <Logo className="ml-2 size-5" />
      <ModeTabs />
      <div className="flex items-center justify-end gap-0.5">
        <UpdateIndicator />
        <RestartQuestion />
        <ScheduledTasksEntry />
        <ThemeToggle />
        <SettingsEntry />
        <ReportEntry />
      </div>
    </header>
  );
}
