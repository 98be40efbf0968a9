// Lets the user choose whether a new session runs on this computer or in the remote workspace.
import { Cloud, Laptop } from 'lucide-react';
import type { SessionEnvironment } from '@/shared/types/session';
import { cn } from '@/ui/foundation/kit/cn';
import { ComposerControlPill } from './ComposerControlPill';

const KINDS = [
  { kind: 'local', label: 'Local', Icon: Laptop },
  { kind: 'remote', label: 'Remote', Icon: Cloud },
] as const;

interface EnvironmentToggleProps {
  value: SessionEnvironment['kind'];
  onChange(kind: SessionEnvironment['kind']): void;
}

export const EnvironmentToggle = ({ value, onChange }: EnvironmentToggleProps) => (
  <ComposerControlPill
    tooltipLabel="How environment selection works"
    tooltip="Remote runs the session in the bound remote workspace. Local runs the session on this computer."
  >
    <div role="group" aria-label="Session environment" className="mr-0.5 flex items-center">
      {KINDS.map(({ kind, label, Icon }) => (
        <button
          key={kind}
          type="button"
          aria-pressed={kind === value}
          onClick={() => onChange(kind)}
          className={cn(
            'flex h-6.5 items-center gap-1.5 rounded-full px-2.5 transition-colors hover:text-foreground',
            'aria-pressed:bg-selected aria-pressed:text-foreground',
          )}
        >
          <Icon aria-hidden className="size-3.5" />
          {label}
        </button>
      ))}
    </div>
  </ComposerControlPill>
);
