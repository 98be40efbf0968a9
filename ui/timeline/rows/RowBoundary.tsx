// Limits a rendering error to one part of the conversation, so that everything else stays on screen.
import { Component, type ErrorInfo, type ReactNode } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';

export class RowBoundary extends Component<{ children: ReactNode }, { failed: boolean }> {
  override state = { failed: false };

  static getDerivedStateFromError = () => ({ failed: true });

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('RowBoundary caught:', loggableError(error), componentStack);
  }

  override render() {
    if (!this.state.failed) return this.props.children;
    return (
      <p className="text-sm text-muted-foreground">
        <span>This part could not be shown.</span>{' '}
        <button
          type="button"
          onClick={() => this.setState({ failed: false })}
          className="rounded-sm underline underline-offset-3 hover:text-foreground"
        >
          Try again
        </button>
      </p>
    );
  }
}
