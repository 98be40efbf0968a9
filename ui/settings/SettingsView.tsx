// The settings screen: the sections on the left, and the chosen one's header, panel and footer on the right.
import { type FocusEvent, Fragment, Suspense, useDeferredValue, useEffect, useLayoutEffect, useState } from 'react';
import { useExitToConversation } from '@/ui/foundation/exitToConversation';
import { Button } from '@/ui/foundation/kit/Button';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';
import { useAnnouncement } from '@/ui/foundation/kit/StatusRegion';
import { useSettingsStore } from '@/ui/foundation/stores/settingsStore';
import { useDevFeature } from '@/ui/foundation/useDevFeature';
import { useSettingsForm } from './form/useSettingsForm';
import type { SectionHeaderProps, SectionPanelProps } from './layout';
import { useMcpSectionStore } from './mcp/sectionStore';
import { type Section, SECTIONS } from './sections';
import { SettingsSidebar } from './SettingsSidebar';

function SaveFooter({ form }: SectionPanelProps) {
  useAnnouncement('Your changes aren’t saved yet');
  return (
    <footer className="flex shrink-0 animate-fade-in justify-end gap-2 border-t px-4 py-3 sm:px-6">
      <Button variant="outline" onClick={form.handleCancel}>
        Cancel
      </Button>
      <Button busy={form.saving} onClick={() => void form.handleSave()}>
        Save
      </Button>
    </footer>
  );
}

function SectionPane({ section, form, onClose }: SectionHeaderProps & SectionPanelProps & { section: Section }) {
  // While a section is being loaded, keep showing the last one. Otherwise an empty pane would appear, which React would
  // keep for at least 300 ms.
  const { id, Header, Panel, editsForm } = useDeferredValue(section);
  return (
    <div className="flex min-w-0 flex-1 flex-col">
      <Suspense>
        <Fragment key={id}>
          <Header onClose={onClose} />
          <div className="@container min-h-0 flex-1 overflow-y-auto pr-1.5 pl-4 [scrollbar-gutter:stable] sm:pr-3.5 sm:pl-6">
            <div className="flex flex-col gap-3 pb-6">
              <Panel form={form} />
            </div>
          </div>
        </Fragment>
      </Suspense>
      {editsForm && form.hasChanges && <SaveFooter form={form} />}
    </div>
  );
}

/** Focuses the current section in the sidebar instead of the first one. */
function focusActiveSection(event: Pick<Event, 'target' | 'preventDefault'>): void {
  if (!(event.target instanceof Element)) return;
  event.preventDefault();
  event.target.querySelector<HTMLElement>('[aria-current="page"]')?.focus();
}

/**
 * If the focused button disappears, for example in a footer, the dialog itself receives the focus, and the user can't
 * see where it is. This moves the focus to the current section.
 */
function leaveDialogItself(event: FocusEvent): void {
  if (event.target === event.currentTarget && event.target.matches(':focus-visible')) focusActiveSection(event);
}

const VALUES_TIMEOUT_MS = 100;

/**
 * Delays the settings until their values are loaded, which usually takes a few milliseconds. Otherwise the controls
 * would first appear with the defaults.
 */
function useShown(open: boolean, loaded: boolean): boolean {
  const [overdue, setOverdue] = useState(false);
  useEffect(() => {
    if (!open || loaded) return;
    const timer = setTimeout(() => setOverdue(true), VALUES_TIMEOUT_MS);
    return () => {
      clearTimeout(timer);
      setOverdue(false);
    };
  }, [open, loaded]);
  return open && (loaded || overdue);
}

interface SettingsViewProps {
  open: boolean;
  onOpenChange: (open: boolean) => void;
}

export function SettingsView({ open, onOpenChange }: SettingsViewProps) {
  const form = useSettingsForm(open);
  const shown = useShown(open, form.ready || form.loadError);
  const section = useSettingsStore((state) => state.section);
  const setSection = useSettingsStore((state) => state.setSection);
  const gates = { 'remote-workspaces': useDevFeature('remote-workspaces') };
  const items = SECTIONS.filter(({ devFeature }) => !devFeature || gates[devFeature]);
  const active = items.find((item) => item.id === section) ?? SECTIONS[0];
  const { id } = active;

  useLayoutEffect(() => {
    if (open && id !== section) setSection(id);
  }, [open, id, section, setSection]);

  const { onCloseAutoFocus } = useExitToConversation(open, () => {
    // Leave the settings open if unsaved changes would be lost.
    if (!form.hasChanges && !useMcpSectionStore.getState().formOpen) onOpenChange(false);
  });

  return (
    <Dialog open={shown} onOpenChange={onOpenChange}>
      <DialogContent
        testId="settings"
        preventCloseOnBackdropClick
        onOpenAutoFocus={focusActiveSection}
        onFocus={leaveDialogItself}
        onCloseAutoFocus={onCloseAutoFocus}
        className="h-[min(720px,90%)] max-h-none max-w-256 flex-row gap-0 overflow-clip bg-background p-0"
      >
        <SettingsSidebar activeSection={id} items={items} onSelect={setSection} />
        <SectionPane section={active} form={form} onClose={() => onOpenChange(false)} />
      </DialogContent>
    </Dialog>
  );
}
