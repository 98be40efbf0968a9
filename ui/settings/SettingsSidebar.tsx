// The list of sections on the left of the settings. In a narrow window it only shows their icons.
import { useSyncExternalStore } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import type { SettingsSection } from '@/ui/foundation/stores/settingsStore';
import { type Section, SECTION_GROUPS } from './sections';

/** The sections have visible labels if the window is at least this wide. The width must match `sm:`. */
const withLabels = matchMedia('(min-width: 40rem)');

function subscribeToWidth(onChange: () => void) {
  withLabels.addEventListener('change', onChange);
  return () => withLabels.removeEventListener('change', onChange);
}

const useHasLabels = () => useSyncExternalStore(subscribeToWidth, () => withLabels.matches);

const NavButton = ({ item, active, onClick }: { item: Section; active: boolean; onClick: () => void }) => (
  // If the tooltip were only invisible, it would take the first Escape from the dialog.
  <Tooltip content={item.label} side="right" open={useHasLabels() ? false : undefined}>
    <button
      type="button"
      aria-label={item.label}
      aria-current={active ? 'page' : undefined}
      onClick={onClick}
      className={cn(
        'flex h-8 shrink-0 items-center gap-2.5 rounded-md px-2 text-left transition-colors',
        active ? 'bg-selected font-medium' : 'text-muted-foreground hover:bg-hover hover:text-foreground',
      )}
    >
      <item.icon aria-hidden />
      <span className="truncate max-sm:sr-only">{item.label}</span>
    </button>
  </Tooltip>
);

interface SettingsSidebarProps {
  activeSection: SettingsSection;
  items: readonly Section[];
  onSelect: (section: SettingsSection) => void;
}

export const SettingsSidebar = ({ activeSection, items, onSelect }: SettingsSidebarProps) => (
  <nav
    aria-label="Settings sections"
    className="flex shrink-0 flex-col gap-5 overflow-y-auto border-r bg-sidebar px-2 py-4 sm:w-44 sm:px-3 sm:py-6 md:w-52 lg:w-62.5 low:py-4"
  >
    {SECTION_GROUPS.map((group) => {
      const rows = items.filter((item) => item.group === group);
      if (rows.length === 0) return null;
      return (
        <div key={group} role="group" aria-label={group} className="flex flex-col gap-0.5">
          <p
            aria-hidden
            className="px-2 pb-2 text-xs font-medium tracking-wide text-muted-foreground uppercase max-sm:hidden"
          >
            {group}
          </p>
          {rows.map((item) => (
            <NavButton
              key={item.id}
              item={item}
              active={item.id === activeSection}
              onClick={() => {
                onSelect(item.id);
                announce(`Showing ${item.label}`);
              }}
            />
          ))}
        </div>
      );
    })}
  </nav>
);
