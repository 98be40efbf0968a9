import type { ComponentProps } from 'react';
import { cn } from './cn';

/** The frame around one section of a settings screen. */
export const SettingsCard = ({ className, ...props }: ComponentProps<'section'>) => (
  <section data-slot="settings-card" className={cn('rounded-lg border bg-surface p-4', className)} {...props} />
);
