// The input and the output of a tool call as plain text, each in a small box that scrolls.
import type { ReactNode, RefCallback } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { truncate } from '@/shared/utils/truncate';
import { KeepSelection } from '@/ui/components/markdown/KeepSelection';
import { cn } from '@/ui/foundation/kit/cn';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';
import { LongText } from './LongText';

interface ScrollablePreProps {
  children: string;
  className?: string;
  /** Also receives the scrolling element. */
  elementRef?: RefCallback<HTMLElement>;
}

export function ScrollablePre({ children, className, elementRef }: ScrollablePreProps) {
  const { ref, state, box } = useScrollShadow<HTMLPreElement>(elementRef);
  return (
    <pre
      ref={ref}
      {...fadedEdges(state)}
      className={cn(
        'max-h-24 min-w-0 flex-1 overflow-y-auto pr-2 font-mono text-xs leading-4.5 wrap-anywhere whitespace-pre-wrap',
        className,
      )}
    >
      <KeepSelection box={box}>
        <LongText>{showInvisibleCharacters(children)}</LongText>
      </KeepSelection>
    </pre>
  );
}

interface LabelProps {
  children: ReactNode;
  bold?: boolean;
  isError?: boolean;
}

export const Label = ({ children, bold, isError }: LabelProps) => (
  <span
    aria-hidden
    className={cn(
      'w-6 shrink-0 text-right font-mono text-xs leading-4.5 text-muted-foreground select-none',
      bold && 'font-semibold',
      isError && 'text-destructive',
    )}
  >
    {children}
  </span>
);

/** Sequences for colours and the cursor, for links and titles, and all others. */
const TERMINAL_CODES = /\x1b(?:\[[0-?]*[ -/]*[@-~]|\][^\x07\x1b]*(?:\x07|\x1b\\)|[ -/]*[0-~])/g;

/**
 * Like a terminal, this shows only the last state of a progress bar, which draws itself again after each `\r`. Longer
 * text is no progress bar: `curl` prints a long response right behind its own one before it draws that again.
 */
const asInTerminal = (output: string): string =>
  output
    .replace(TERMINAL_CODES, '')
    .replace(/\r(?=[\r\n]|$)/g, '')
    .replace(/^.{0,300}\r/gm, '')
    .replace(/\r/g, '\n');

interface ToolCallIOProps {
  input?: string;
  output: string;
  showInput?: boolean;
  showLabels?: boolean;
  inputLabel?: string;
  outputLabel?: string;
  inputBold?: boolean;
  isError?: boolean;
  inputRef?: RefCallback<HTMLElement>;
  outputRef?: RefCallback<HTMLElement>;
}

export function ToolCallIO({
  input = '',
  output,
  showInput = true,
  showLabels = true,
  inputLabel = 'in',
  outputLabel = 'out',
  inputBold = false,
  isError = false,
  inputRef,
  outputRef,
}: ToolCallIOProps) {
  const hasOutput = output.trim() !== '';
  if (!showInput && !hasOutput) return null;
  return (
    <div className="mt-1 divide-y overflow-hidden rounded-lg border bg-code">
      {showInput && (
        <div className="flex gap-3 py-2 pr-1 pl-3">
          {showLabels && <Label bold={inputBold}>{inputLabel}</Label>}
          <ScrollablePre elementRef={inputRef}>{input}</ScrollablePre>
        </div>
      )}
      {hasOutput && (
        <div className="flex gap-3 py-2 pr-1 pl-3">
          {showLabels && <Label isError={isError}>{outputLabel}</Label>}
          <ScrollablePre elementRef={outputRef} className={isError ? 'text-destructive' : 'text-muted-foreground'}>
            {asInTerminal(output)}
          </ScrollablePre>
        </div>
      )}
    </div>
  );
}

/** The beginning of a failed call's output. */
export const ToolCallError = ({ content, maxChars = 240 }: { content: string; maxChars?: number }) => (
  <ToolCallIO output={truncate(content.trim(), maxChars)} showInput={false} showLabels={false} isError />
);
