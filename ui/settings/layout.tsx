// The building blocks of every settings section: its header, cards, rows and fields.
import { type ReactNode, useId } from 'react';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { cn } from '@/ui/foundation/kit/cn';
import { DialogCloseButton, DialogDescription, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import type { SettingsForm } from './form/useSettingsForm';

export interface SectionHeaderProps {
  onClose: () => void;
}

/** A panel returns a list of cards. The settings screen stacks them, and is the container for sizes such as `@md:`. */
export interface SectionPanelProps {
  form: SettingsForm;
}

/** For a section without a Save button. Its panel can't edit the form, because nothing would save the changes. */
export interface InstantPanelProps {
  form: Pick<SettingsForm, 'ready' | 'notificationSettings' | 'handleNotificationChange'>;
}

export const SettingsSectionHeader = ({ children, onClose }: SectionHeaderProps & { children: ReactNode }) => (
  <header className="relative flex shrink-0 flex-col gap-0.5 pt-5 pr-14 pb-4 pl-4 sm:pl-6 low:pt-4 low:pb-3">
    {children}
    <DialogCloseButton onClose={onClose} className="low:top-3" />
  </header>
);

/** Creates a header that consists of a title and a description. */
export const plainHeader = (title: string, description: string) =>
  function PlainHeader({ onClose }: SectionHeaderProps) {
    return (
      <SettingsSectionHeader onClose={onClose}>
        <DialogTitle>{title}</DialogTitle>
        <DialogDescription>{description}</DialogDescription>
      </SettingsSectionHeader>
    );
  };

export function TitledCard({ title, children }: { title: string; children: ReactNode }) {
  const titleId = useId();
  return (
    <SettingsCard aria-labelledby={titleId} className="flex flex-col gap-3">
      <h3 id={titleId} className="font-semibold">
        {title}
      </h3>
      {children}
    </SettingsCard>
  );
}

export const Hint = ({ children, id }: { children: ReactNode; id?: string }) => (
  <p id={id} className="text-xs text-pretty text-muted-foreground">
    {children}
  </p>
);

/** A small label above a control. The control needs an accessible name of its own. */
export const SettingsField = ({ label, children }: { label: string; children: ReactNode }) => (
  <div className="flex min-w-0 flex-col gap-1.5">
    <span className="text-xs font-medium text-muted-foreground">{label}</span>
    {children}
  </div>
);

/** A setting's name and explanation, with the control beside them, or below them if there is too little space. */
export const SettingsRow = ({ label, hint, children }: { label: string; hint: string; children: ReactNode }) => (
  <div className="flex flex-col gap-x-6 gap-y-2 @md:flex-row @md:items-center">
    <div className="min-w-0 flex-1">
      <p>{label}</p>
      <Hint>{hint}</Hint>
    </div>
    <div className="shrink-0 @md:w-44">{children}</div>
  </div>
);

interface CheckboxRowProps {
  label: string;
  description?: string;
  checked: boolean;
  onCheckedChange: (checked: boolean) => void;
  disabled?: boolean;
  /** Set this to false if the description explains why the box is disabled, so that it stays easy to read. */
  dimmed?: boolean;
  className?: string;
}

export function CheckboxRow({ label, description, disabled, dimmed = disabled, className, ...box }: CheckboxRowProps) {
  const id = useId();
  return (
    <label className={cn('flex w-fit items-start gap-3', className)}>
      <span className="flex h-5 items-center">
        <Checkbox {...box} disabled={disabled} aria-labelledby={id} aria-describedby={description && `${id}-hint`} />
      </span>
      <div className={cn('min-w-0 transition-opacity', dimmed && 'opacity-50')}>
        <p id={id}>{label}</p>
        {description && <Hint id={`${id}-hint`}>{description}</Hint>}
      </div>
    </label>
  );
}
