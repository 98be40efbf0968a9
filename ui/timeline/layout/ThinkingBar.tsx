// The line at the end of a conversation that says what the agent is doing, and for how long.
import { useEffect, useMemo, useState } from 'react';
import { counted } from '@/shared/utils/plural';
import { cn } from '@/ui/foundation/kit/cn';
import { useAnnouncement } from '@/ui/foundation/kit/StatusRegion';
import { elapsedSecondsFrom, formatDuration } from '@/ui/foundation/kit/time';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { RetryActivity, ToolCallState } from '@/ui/foundation/session/types';
import { useActiveSession } from '../activeSession';
import { describeToolVerb } from '../cards/toolVerbs';
import { TICK_INTERVAL_MS, useCounter } from '../controls/useCounter';
import { COMPACTION_FRAME, COOKING_FRAMES, type ThinkingFrames } from './thinkingFrames';
import { TimelineFade } from './TimelineFade';

const MESSAGE_CYCLE_MS = 6000;
const TOOL_DEBOUNCE_MS = 500;
const FADE_EXIT_MS = 200;

interface Started {
  startedAt: number;
}

/** The start time of the work whose duration is shown. */
export const stallClockSource = (
  streamStartedAt: number | undefined,
  retry: Started | undefined,
  compaction: Started | undefined,
): number | undefined => (compaction && !retry ? compaction.startedAt : (streamStartedAt ?? retry?.startedAt));

export function formatCharCount(count: number | undefined): string {
  if (count === undefined) return '';
  if (count < 1000) return counted(count, 'character');
  return count < 1_000_000
    ? `${(count / 1000).toFixed(1)}k characters`
    : `${(count / 1_000_000).toFixed(1)}M characters`;
}

/**
 * The last tool call while it is waiting to start. It is kept for a moment longer, so that the text doesn't flicker.
 */
function useDisplayedTool(): ToolCallState | undefined {
  const timeline = useActiveSession((session) => session?.timeline);
  const last = useMemo(() => timeline?.findLast(({ kind }) => kind === 'tool')?.id ?? '', [timeline]);
  const isPending = useSessionRow('toolCalls', last)?.status === 'pending';
  const pending = isPending ? last : '';
  const [displayed, setDisplayed] = useState(pending);
  if (displayed === '' && pending !== '') setDisplayed(pending);

  useEffect(() => {
    if (displayed === pending) return undefined;
    const timer = setTimeout(() => setDisplayed(pending), TOOL_DEBOUNCE_MS);
    return () => clearTimeout(timer);
  }, [displayed, pending]);
  return useSessionRow('toolCalls', displayed);
}

function Spinner({ frames, intervalMs, size }: ThinkingFrames) {
  const step = useCounter(intervalMs);
  return (
    <span
      aria-hidden
      style={{ fontSize: size }}
      className="grid size-4 shrink-0 place-items-center overflow-hidden font-mono leading-none"
    >
      {frames[step % frames.length]}
    </span>
  );
}

function Elapsed({ since }: { since: number | undefined }) {
  useCounter(TICK_INTERVAL_MS);
  return <span className="shrink-0 text-muted-foreground">{formatDuration(elapsedSecondsFrom(since))}</span>;
}

function describeRetry({ fromCompaction, attempt, maxAttempts }: RetryActivity): string {
  if (attempt === undefined) return 'Reconnecting…';
  const verb = fromCompaction ? 'Compaction failed, retrying' : 'Retrying';
  return `${verb} (attempt ${attempt}/${maxAttempts})…`;
}

interface StatusLineProps {
  since: number | undefined;
  retry: RetryActivity | undefined;
  compacting: boolean;
}

function StatusLine({ since, retry, compacting }: StatusLineProps) {
  const phrase = useCounter(MESSAGE_CYCLE_MS, () => Math.floor(Math.random() * COOKING_FRAMES.length));
  const tool = useDisplayedTool();
  const frames = compacting ? COMPACTION_FRAME : COOKING_FRAMES[phrase % COOKING_FRAMES.length]!;
  const chars = formatCharCount(tool?.generatedChars);
  const retryText = retry && describeRetry(retry);
  useAnnouncement(retryText);

  let kind = 'normal';
  let text = (tool && describeToolVerb(tool.name)) ?? frames.message;
  if (retryText) {
    kind = 'retry';
    text = retryText;
  } else if (compacting) {
    kind = 'compaction';
    text = `${frames.message}…`;
  } else if (chars) {
    text += ` (${chars})`;
  }
  return (
    <div className={cn('flex h-5 items-center gap-2 text-sm', retry ? 'text-destructive' : 'text-muted-foreground')}>
      <Spinner key={frames.message} {...frames} />
      <span key={kind} className={cn('animate-fade-in truncate', !retry && 'text-foreground')}>
        {text}
      </span>
      <Elapsed since={since} />
    </div>
  );
}

/** A line that fades in, and fades out again when its text is removed. */
export function FadeExitText({ text }: { text: string | undefined }) {
  const [shown, setShown] = useState(text);
  if (text && text !== shown) setShown(text);
  useEffect(() => {
    if (text || !shown) return undefined;
    const timer = setTimeout(() => setShown(undefined), FADE_EXIT_MS);
    return () => clearTimeout(timer);
  }, [text, shown]);
  if (!shown) return null;
  return (
    <div
      className={cn(
        'h-5 animate-fade-in truncate pl-6 text-sm text-muted-foreground transition-[height,opacity] duration-200',
        !text && 'h-0 opacity-0',
      )}
    >
      {shown}
    </div>
  );
}

interface ThinkingBarProps {
  /** A hidden bar takes up no space ("display") or keeps its space ("visibility"). */
  hideMode?: 'display' | 'visibility';
}

export function ThinkingBar({ hideMode = 'display' }: ThinkingBarProps) {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const isLive = useActiveSession((session) => session !== undefined && isTurnLive(session));
  const streamStartedAt = useActiveSession((session) => session?.streamStartedAt);
  const retry = useActiveSession((session) => session?.turnActivity?.retry);
  const compaction = useActiveSession((session) => session?.turnActivity?.compaction ?? session?.pendingCompaction);

  const isVisible = isLive || compaction !== undefined;
  if (!isVisible && hideMode === 'display') return null;
  const since = stallClockSource(streamStartedAt, retry, compaction);
  return (
    <div className={cn(!isVisible && 'invisible')}>
      <TimelineFade direction="up" className="h-3" />
      <div className="bg-background pt-1 pb-3">
        {isVisible ? (
          <StatusLine key={since} since={since} retry={retry} compacting={compaction !== undefined} />
        ) : (
          <div className="h-5" />
        )}
        <FadeExitText key={sessionId} text={isVisible ? retry?.errorMessage : undefined} />
      </div>
    </div>
  );
}
