// Shows the themes as cards, each with a miniature of the window. A choice applies immediately.
import { Check } from 'lucide-react';
import { cn } from '@/ui/foundation/kit/cn';
import { THEME_OPTIONS } from '@/ui/foundation/kit/themeOptions';
import { type ThemePreference, useUiStore } from '@/ui/foundation/stores/uiStore';

const Line = ({ className }: { className: string }) => (
  <span className={cn('h-1.5 rounded-full bg-border-emphasis', className)} />
);

/** The classes `dark` and `light` apply a theme's colours to a pane, whichever theme the page has. */
function CardPreview({ theme }: { theme: ThemePreference }) {
  const [sidebar, content] = theme === 'system' ? ['dark', 'light'] : [theme, theme];
  return (
    <span aria-hidden className="flex h-24">
      <span className={cn(sidebar, 'flex w-1/3 flex-col gap-1.5 rounded-l-md border bg-sidebar p-2')}>
        <span className="mb-1 size-2 rounded-full bg-accent" />
        <Line className="w-full" />
        <Line className="w-2/3" />
      </span>
      <span
        className={cn(
          content,
          'flex flex-1 flex-col justify-end gap-1.5 rounded-r-md border border-l-0 bg-surface p-2.5',
        )}
      >
        <Line className="w-5/6" />
        <Line className="w-3/5" />
        <Line className="mt-2 h-3 w-1/2 self-end" />
      </span>
    </span>
  );
}

export function AppearanceCards() {
  const themePreference = useUiStore((state) => state.themePreference);
  const setTheme = useUiStore((state) => state.setTheme);
  return (
    <div role="radiogroup" aria-label="Appearance" className="grid grid-cols-3 gap-3">
      {THEME_OPTIONS.map(({ value, label, icon }) => {
        const isSelected = value === themePreference;
        return (
          <label
            key={value}
            className={cn(
              'relative rounded-lg border p-1.5 transition-colors',
              'has-focus-visible:outline-2 has-focus-visible:outline-offset-1 has-focus-visible:outline-accent',
              isSelected
                ? 'border-accent bg-accent-soft'
                : 'bg-surface text-muted-foreground hover:border-faint hover:text-foreground',
            )}
          >
            <input
              type="radio"
              name="appearance"
              className="sr-only"
              checked={isSelected}
              onChange={() => setTheme(value)}
            />
            <CardPreview theme={value} />
            {isSelected && (
              <span className="absolute top-3 right-3 grid size-4.5 animate-pop-in place-items-center rounded-full bg-accent text-on-accent">
                <Check aria-hidden className="size-3 stroke-3" />
              </span>
            )}
            <span className="mt-1.5 flex h-7 items-center justify-center gap-2 font-medium">
              {icon}
              {label}
            </span>
          </label>
        );
      })}
    </div>
  );
}
