// Shown if the agent can't be found or doesn't start.
import { HARNESS_INSTALL_COMMAND } from '@/shared/constants/build';
import { RootNotice, Verbatim } from './RootNotice';

interface CliOnboardingProps {
  resolvedCliPath?: string;
  /** Why the agent didn't start. */
  reason?: string;
  onRetry(): void;
}

export function CliOnboarding({ resolvedCliPath, reason, onRetry }: CliOnboardingProps) {
  return (
    <RootNotice title="Vexel CLI not found" action="Retry" onAction={onRetry} testId="cli-onboarding">
      <p className="flex flex-col items-center gap-1.5">
        Install the Vexel CLI to get started. Run <Verbatim>{HARNESS_INSTALL_COMMAND}</Verbatim> in your terminal.
      </p>
      {reason && <p className="text-muted-foreground wrap-anywhere select-text">{reason}</p>}
      {resolvedCliPath && (
        <p className="text-muted-foreground">
          Resolved path: <Verbatim>{resolvedCliPath}</Verbatim>
        </p>
      )}
    </RootNotice>
  );
}
