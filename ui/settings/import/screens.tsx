// The simple screens of the import, which only consist of a few lines and buttons.
import type { ReactNode } from 'react';
import type { ImportDiscovery } from '@/shared/acp/results';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Alert } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { hasItems, type ImportSources } from './selection';

export const Screen = ({ children, actions }: { children: ReactNode; actions: ReactNode }) => (
  <div className="flex animate-fade-in flex-col gap-4">
    {children}
    <div className="mt-2 flex justify-end gap-2 low:mt-0">{actions}</div>
  </div>
);

/**
 * `ImportStep` builds these once for all screens. The label depends on whether the step shows
 * messages, and `onSkip` ends the whole import, not just the current screen.
 */
export interface SkipProps {
  skipLabel: string;
  onSkip: () => void;
}

/**
 * Repeated clicks call `onSkip` again, and `complete` in `useImportFlow` ignores all but the
 * first.
 */
export const SkipButton = ({ skipLabel, onSkip, disabled }: SkipProps & { disabled?: boolean }) => (
  <Button variant="outline" disabled={disabled} onClick={onSkip}>
    {skipLabel}
  </Button>
);

/** Offers to skip the import, because the agent may never answer. */
export const DiscoveringView = (skip: SkipProps) => (
  <div className="flex animate-fade-in items-center gap-2.5">
    <Spinner className="text-accent" />
    <p role="status" className="flex-1">
      Looking for your other AI coding tools…
    </p>
    <SkipButton {...skip} />
  </div>
);

/**
 * Offers no retry: the search runs when the step mounts, so the button can only leave.
 */
export const DiscoveryErrorView = ({ message, ...skip }: SkipProps & { message: string }) => (
  <Screen actions={<SkipButton {...skip} />}>
    <Alert variant="destructive" className="max-h-40 overflow-y-auto wrap-anywhere">
      Couldn't check your other tools: {message}
    </Alert>
  </Screen>
);

const ClosingView = ({ children, onClose }: { children: string; onClose: () => void }) => (
  <Screen actions={<Button {...oncePerGesture(onClose)}>Close</Button>}>
    <p>{children}</p>
  </Screen>
);

/**
 * Appears only with the 'message' behavior. Otherwise the step completes by itself when the search
 * finds nothing.
 */
export const NothingFoundView = ({ onClose }: { onClose: () => void }) => (
  <ClosingView onClose={onClose}>Nothing to import was found on this computer.</ClosingView>
);

/**
 * Reached from Continue when nothing is selected and no app, including the unticked ones, has
 * anything new to offer.
 */
export const EverythingSetUpView = ({ onClose }: { onClose: () => void }) => (
  <ClosingView onClose={onClose}>Everything found is already set up in Vexel.</ClosingView>
);

interface SourceAppListProps {
  discovery: ImportDiscovery;
  sources: ImportSources;
  onSourcesChange: (sources: ImportSources) => void;
}

/**
 * Apps without items are left out. A missing entry in `sources` counts as ticked, so the initial
 * empty map includes every app. The badge spreads the name into code points, so an emoji at its
 * start isn't cut in half, and an empty name gives an empty badge.
 */
const SourceAppList = ({ discovery, sources, onSourcesChange }: SourceAppListProps) => (
  <section className="flex flex-col gap-2">
    <h3 className="font-medium">Apps found</h3>
    <SettingsCard className="max-h-[50vh] divide-y overflow-y-auto py-0">
      {discovery.apps.filter(hasItems).map(({ id, displayName }) => (
        <label key={id} className="flex min-h-12 items-center gap-3 py-2">
          <span
            aria-hidden
            className="grid size-7 shrink-0 place-items-center rounded-md bg-selected text-xs font-semibold"
          >
            {[...displayName][0]?.toUpperCase()}
          </span>
          <span className="min-w-0 flex-1 wrap-anywhere">{showInvisibleCharacters(displayName)}</span>
          <Checkbox
            aria-label={`Import from ${displayName}`}
            checked={sources[id] !== false}
            onCheckedChange={(checked) => onSourcesChange({ ...sources, [id]: checked })}
          />
        </label>
      ))}
    </SettingsCard>
  </section>
);

/**
 * Continue needs at least one app that has items and isn't unticked. With A holding skills and B
 * empty, unticking A disables it, although B has no false entry: B isn't listed, so it must not
 * count.
 */
export const SettledScreen = ({
  onContinue,
  ...props
}: SourceAppListProps & SkipProps & { onContinue: () => void }) => (
  <Screen
    actions={
      <>
        <SkipButton {...props} />
        <Button
          disabled={!props.discovery.apps.some((app) => hasItems(app) && props.sources[app.id] !== false)}
          onClick={onContinue}
        >
          Continue
        </Button>
      </>
    }
  >
    <SourceAppList {...props} />
  </Screen>
);
