// Renders every row of a conversation, in blocks that each begin with a prompt. A block is only rendered again when its
// own rows change. Blocks that are out of view stay in the document, but the browser doesn't lay them out.
import { memo, useLayoutEffect, useMemo, useState, type ReactNode } from 'react';
import { PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';
import type { ModelInfo } from '@/shared/types/capabilities';
import { cn } from '@/ui/foundation/kit/cn';
import { useShownSessionStore, useTimelineSessionReadOnly } from '@/ui/foundation/session/modeSession';
import type { RowMap } from '@/ui/foundation/session/rowMap';
import { activeSession, isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { TimelineItem, ToolCallState } from '@/ui/foundation/session/types';
import { useSubagentResumeTimeline } from '@/ui/foundation/session/useSubagentResume';
import { selectEffectiveModels, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import { useActiveSession } from './activeSession';
import {
  currentTurnStartIndex,
  GrowingBlocks,
  isWorkRunSealed,
  itemKey,
  partsOfBlock,
  type BlockPart,
  type TimelineBlock,
} from './grouping';
import { Pages } from './layout/Pages';
import { watchPinned } from './layout/pinnedPrompts';
import { watchPrompt } from './rail/promptsInView';
import { AgentActivity } from './rows/AgentActivity';
import { GeneratedArtifactRow } from './rows/GeneratedArtifactRow';
import { CompactionRow, ResumeReasonMarker, RoutingDecisionRow } from './rows/indicators';
import { MessageRow } from './rows/MessageRow';
import { RowBoundary } from './rows/RowBoundary';
import { NativeSubagentRow, RecordedSubagentRow } from './subagents/SubagentRow';

/** Remembers which rows were there at the last painted render. */
class KnownRows {
  #rows: WeakSet<TimelineItem> | undefined;

  remember(timeline: readonly TimelineItem[]): void {
    this.#rows ??= new WeakSet();
    for (const item of timeline) this.#rows.add(item);
  }

  /** False for every row of the first render. */
  isNew(item: TimelineItem): boolean {
    return this.#rows !== undefined && !this.#rows.has(item);
  }
}

const NO_ROWS: readonly TimelineItem[] = [];

/** The session's models, from which rows take the name of the model that answered. */
function useModels(sessionId: string | undefined): readonly ModelInfo[] {
  const { codeModels, chatModels } = useSessionConfigStore((state) => selectEffectiveModels(state, sessionId));
  return useMemo(() => [...codeModels, ...chatModels], [codeModels, chatModels]);
}

/**
 * The gap between turns is larger than the one between the rows of a turn. It isn't set with `* + *`, because with such
 * a rule every element inserted anywhere on the page restyles all elements after it.
 */
export const TURN_GAP = '*:not-first:mt-8';
const ROW_GAP = '*:not-first:mt-5';
/**
 * A reply's actions appear in the gap below it, closer to the reply than to the next row. They take up more space only
 * on touch screens, where they are always visible.
 */
const ACTIONS_IN_GAP = '-mb-3.5 [@media(hover:none)]:-mb-2';

interface AgentTimelineProps {
  pinUserMessages?: boolean;
}

export const AgentTimeline = memo(function AgentTimeline({ pinUserMessages = false }: AgentTimelineProps) {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const turnStart = useActiveSession((session) =>
    session && isTurnLive(session) ? (session.turnStartIndex ?? currentTurnStartIndex(session)) : undefined,
  );
  const { timeline = NO_ROWS, toolCalls, wakeStartIndex, liveFrom } = useSubagentResumeTimeline(sessionId, turnStart);
  const streamingId = useActiveSession((session) =>
    session?.streamPhase === 'idle' ? undefined : session?.streamingMessageId,
  );
  const isReadOnly = useTimelineSessionReadOnly();
  const ratableId = useActiveSession((session) => (isReadOnly ? undefined : session?.ratableMessageId));
  const models = useModels(sessionId);
  const store = useShownSessionStore();
  const [growing] = useState(() => new GrowingBlocks());
  const blocks = useMemo(() => growing.of(timeline), [growing, timeline]);
  const [firstRow] = useState(timeline[0]);
  /** Keeps a turn's key the same when its beginning is loaded after its end. */
  const keyOfBlock = ({ items }: TimelineBlock): string =>
    itemKey(firstRow && items.includes(firstRow) ? firstRow : items[0]!);
  const [known] = useState(() => new KnownRows());
  useLayoutEffect(() => known.remember(timeline), [known, timeline]);

  if (blocks.length === 0) return wakeStartIndex === 0 ? <ResumeReasonMarker /> : null;
  const ratableBlock = ratableId && blocks.findLast(({ items }) => items.some(({ id }) => id === ratableId));
  const renderBlock = (block: TimelineBlock, isPlain: boolean) => {
    const { start } = block;
    const end = start + block.items.length;
    const isLast = end === timeline.length;
    const isLive = liveFrom !== undefined && (end > liveFrom || isLast);
    const wakesHere = wakeStartIndex !== undefined && wakeStartIndex >= start && (wakeStartIndex < end || isLast);
    return (
      <Block
        key={keyOfBlock(block)}
        block={block}
        isPlain={isPlain}
        toolCalls={toolCalls}
        models={models}
        known={known}
        pinUserMessages={pinUserMessages}
        isLast={isLast}
        wakeAt={wakesHere ? wakeStartIndex - start : undefined}
        // Only the running turn's blocks receive these values, so a change doesn't re-render the others.
        liveFrom={isLive ? liveFrom - start : undefined}
        next={isLive ? timeline[end] : undefined}
        streamingId={isLive ? streamingId : undefined}
        ratableId={block === ratableBlock ? ratableId : undefined}
      />
    );
  };
  const messages = activeSession(store.getState())?.messages;
  const guessBlockHeight = ({ items }: TimelineBlock) =>
    items.reduce((sum, item) => sum + guessHeight(item, messages?.get(item.id)?.text.length), 0);
  return (
    <Pages items={blocks} size={2} keyOf={keyOfBlock} heightOf={guessBlockHeight} render={renderBlock} gap={TURN_GAP} />
  );
});

/**
 * A reply gets about the height of plain text. With wrong heights, the scrollbar runs away from the pointer that drags
 * it. If they are too high, the first render doesn't fill the window.
 */
const guessHeight = ({ kind }: TimelineItem, length = 800): number =>
  kind === 'assistant-message' ? 40 + length / 4 : kind === 'user-message' ? 80 : 16;

interface BlockProps {
  block: TimelineBlock;
  /**
   * The block is far from the view. Its messages are plain text, and everything else is left out. Its prompt isn't
   * watched, because the browser checks all watched elements in each frame.
   */
  isPlain: boolean;
  toolCalls: RowMap<ToolCallState>;
  models: readonly ModelInfo[];
  known: KnownRows;
  pinUserMessages: boolean;
  isLast: boolean;
  /** Both indices are relative to the block. */
  wakeAt: number | undefined;
  liveFrom: number | undefined;
  /** The row after the block. */
  next: TimelineItem | undefined;
  streamingId: string | undefined;
  /** The reply that the user may rate. */
  ratableId: string | undefined;
}

const keyOfPart = (part: BlockPart): string => {
  if (part.type === 'wake') return part.type;
  return itemKey(part.type === 'row' ? part.item : part.items[0]!);
};
const guessPartHeight = (part: BlockPart): number => (part.type === 'row' ? guessHeight(part.item) : 40);

const Block = memo(function Block(props: BlockProps) {
  const { block, toolCalls, pinUserMessages, wakeAt } = props;
  const parts = useMemo(() => partsOfBlock(block, toolCalls, wakeAt), [block, toolCalls, wakeAt]);
  const bodyStart = parts.findIndex((part) => part.type === 'row' && part.item === block.userItem) + 1;

  const renderIn = (part: BlockPart, isPlain: boolean) => {
    const isReply = part.type === 'row' && part.item.kind === 'assistant-message';
    const isLastRow = props.isLast && part === parts.at(-1);
    return (
      <div key={keyOfPart(part)} className={cn('empty:hidden', isReply && !isLastRow && ACTIONS_IN_GAP)}>
        <RowBoundary>{renderPart(part, isPlain ? { ...props, isPlain } : props)}</RowBoundary>
      </div>
    );
  };
  return (
    <div
      ref={block.userItem && !props.isPlain ? watchPrompt : undefined}
      {...(block.userItem && { [PROMPT_ANCHOR_ATTR]: block.userItem.id })}
      className={ROW_GAP}
    >
      {parts.slice(0, bodyStart).map((part) => {
        const isPinned = pinUserMessages && part.type === 'row';
        return (
          // The prompt is outside `Pages`, so that it can stay pinned along the whole block.
          <div
            key={keyOfPart(part)}
            ref={isPinned && !props.isPlain ? watchPinned : undefined}
            // In a very low window, a pinned prompt would leave no room for the reply.
            className={cn(isPinned && 'sticky top-0 z-1 [@media(max-height:400px)]:static')}
          >
            <RowBoundary>{renderPart(part, props)}</RowBoundary>
          </div>
        );
      })}
      <Pages
        items={parts.slice(bodyStart)}
        size={16}
        keyOf={keyOfPart}
        heightOf={guessPartHeight}
        render={renderIn}
        gap={ROW_GAP}
      />
    </div>
  );
});

/** A list of created files shows this many without scrolling. */
const VISIBLE_ARTIFACTS = 5;

function renderPart(part: BlockPart, props: BlockProps): ReactNode {
  if (props.isPlain && part.type !== 'row') return null;
  switch (part.type) {
    case 'wake':
      return <ResumeReasonMarker />;
    case 'artifacts':
      return (
        <div className="flex flex-col gap-1 text-sm">
          <span className="text-muted-foreground">Created:</span>
          <div
            className={cn(
              'flex max-h-30 flex-col items-start gap-1 overflow-y-auto',
              // In a list that can't scroll, this would keep the wheel from scrolling the conversation.
              part.items.length > VISIBLE_ARTIFACTS && 'overscroll-contain',
            )}
          >
            {part.items.map(({ id }) => (
              <GeneratedArtifactRow key={id} id={id} />
            ))}
          </div>
        </div>
      );
    case 'run': {
      const { block, toolCalls, known, liveFrom = Infinity } = props;
      const next = block.items[part.end] ?? props.next;
      const isLive = part.end > liveFrom;
      return (
        <AgentActivity
          rows={part.items}
          sealed={isWorkRunSealed(next, isLive, toolCalls)}
          mayContinue={isLive && next?.kind !== 'assistant-message'}
          entryAnimate={(item) => isLive && known.isNew(item)}
        />
      );
    }
    case 'row':
      return renderRow(part.item, props);
  }
}

function renderRow(item: TimelineItem, props: BlockProps): ReactNode {
  const { block, isPlain, models, known, pinUserMessages, isLast, liveFrom, streamingId, ratableId } = props;
  switch (item.kind) {
    case 'routing-decision':
      return <RoutingDecisionRow decision={item.decision} models={models} />;
    case 'compaction':
      return <CompactionRow item={item} />;
    case 'user-message':
    case 'assistant-message':
      return (
        <MessageRow
          key={itemKey(item)}
          id={item.id}
          isPlain={isPlain}
          models={models}
          pinUserMessages={pinUserMessages}
          streaming={item.id === streamingId}
          ratable={item.id === ratableId}
          isLastItem={isLast && item === block.items.at(-1)}
          shouldAnimate={liveFrom !== undefined && known.isNew(item)}
        />
      );
    case 'tool':
      // Other tool calls are part of a run; only one that starts a subagent has its own row.
      return isPlain ? null : <NativeSubagentRow toolCallId={item.id} toolCall={props.toolCalls.get(item.id)} />;
    case 'subagent':
      return isPlain ? null : <RecordedSubagentRow id={item.id} />;
    case 'thought':
    case 'artifact':
      // These rows are always part of a group, even if there is only one.
      return null;
  }
}
