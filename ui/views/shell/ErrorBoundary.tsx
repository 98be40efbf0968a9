// Catches errors that a screen throws while rendering. It only offers a reload, because the page's state can't be
// trusted any more after an error.
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { reportError } from '@/ui/foundation/telemetry/crashReporting';
import { RootNotice } from './RootNotice';

interface State {
  error?: unknown;
  failed: boolean;
}

export class ErrorBoundary extends Component<{ children: ReactNode }, State> {
  override state: State = { failed: false };

  static getDerivedStateFromError = (error: unknown): State => ({ error, failed: true });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('ErrorBoundary caught:', loggableError(error), componentStack);
    reportError(error, { component_stack: componentStack ?? null });
  }

  override render() {
    const { error, failed } = this.state;
    if (!failed) return this.props.children;
    const message = error instanceof Error ? error.message : '';
    return (
      <RootNotice
        title="Something went wrong"
        action="Reload"
        onAction={() => location.reload()}
        testId="error-boundary"
      >
        {message && <p className="text-muted-foreground wrap-anywhere select-text">{message}</p>}
      </RootNotice>
    );
  }
}
