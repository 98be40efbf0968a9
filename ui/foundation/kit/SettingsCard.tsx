// The frame around one section of a settings screen.
import type { ComponentProps } from 'react';
import { cn } from './cn';

export const SettingsCard = ({ className, ...props }: ComponentProps<'section'>) => (
  <section data-slot="settings-card" className={cn('rounded-lg border bg-surface p-4', className)} {...props} />
);
