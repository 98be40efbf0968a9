// Shows simpler content if the code editor or a preview fails.
import { Component, type ErrorInfo, Fragment, type ReactNode } from 'react';
import { loggableError } from '@/ui/foundation/errorMessage';
import { Button } from '@/ui/foundation/kit/Button';
import { reportError } from '@/ui/foundation/telemetry/crashReporting';

interface Props {
  /** If this changes after an error, the children are rendered again. */
  resetKey: string;
  fallback: ReactNode;
  message?: string;
  children: ReactNode;
}

interface State {
  error: unknown;
  attempt: number;
  resetKey: string;
}

export class CodeEditorErrorBoundary extends Component<Props, State> {
  override state: State = { error: null, attempt: 0, resetKey: this.props.resetKey };

  static getDerivedStateFromError = (error: unknown): Partial<State> => ({ error });

  static getDerivedStateFromProps({ resetKey }: Props, { error, attempt, ...last }: State): Partial<State> | null {
    if (resetKey === last.resetKey) return null;
    return error === null ? { resetKey } : { resetKey, error: null, attempt: attempt + 1 };
  }

  override componentDidCatch(error: unknown, { componentStack }: ErrorInfo) {
    console.error('[CodeEditor] The editor failed to render', loggableError(error), componentStack);
    reportError(error, { component_stack: componentStack ?? null }, { failure: 'editor-boundary' });
  }

  override render() {
    const { error, attempt } = this.state;
    if (error === null) return <Fragment key={attempt}>{this.props.children}</Fragment>;
    return (
      <div className="flex h-full flex-col">
        <div className="flex items-center gap-2 border-b px-3 py-1.5 text-muted-foreground">
          <span>{this.props.message ?? 'Editor failed to render. Showing plain content.'}</span>
          <Button variant="outline" size="xs" onClick={() => this.setState({ error: null, attempt: attempt + 1 })}>
            Retry
          </Button>
        </div>
        <div className="min-h-0 flex-1 overflow-auto">{this.props.fallback}</div>
      </div>
    );
  }
}
