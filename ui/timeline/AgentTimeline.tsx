// Every row of a conversation, in blocks that begin with a prompt. A block is drawn again when its own rows change, and
// what is out of sight costs the browser nothing, yet stays in the page.
import { memo, useLayoutEffect, useMemo, useState, type ReactNode } from 'react';
import { PROMPT_ANCHOR_ATTR } from '@/shared/constants/app';
import type { ModelInfo } from '@/shared/types/capabilities';
import { cn } from '@/ui/foundation/kit/cn';
import { isTurnLive } from '@/ui/foundation/session/sessionRecord';
import type { TimelineItem } from '@/ui/foundation/session/types';
import { useSubagentResumeTimeline } from '@/ui/foundation/session/useSubagentResume';
import { selectEffectiveModels, useSessionConfigStore } from '@/ui/foundation/sessionConfigStore';
import { useActiveSession } from './activeSession';
import {
  currentTurnStartIndex,
  GrowingBlocks,
  isWorkRunSealed,
  itemKey,
  partsOfBlock,
  type BlockPart,
  type TimelineBlock,
  type ToolCallLookup,
} from './grouping';
import { AgentActivity } from './rows/AgentActivity';
import { GeneratedArtifactRow } from './rows/GeneratedArtifactRow';
import { CompactionRow, ResumeReasonMarker, RoutingDecisionRow } from './rows/indicators';
import { MessageRow } from './rows/MessageRow';

/** Which rows were there at the last painted render. */
class KnownRows {
  #rows: WeakSet<TimelineItem> | undefined;

  remember(timeline: readonly TimelineItem[]): void {
    this.#rows ??= new WeakSet();
    for (const item of timeline) this.#rows.add(item);
  }

  /** False for everything that the first render brought. */
  isNew(item: TimelineItem): boolean {
    return this.#rows !== undefined && !this.#rows.has(item);
  }
}

const NO_ROWS: readonly TimelineItem[] = [];

/** Models of the session by which rows name what answered. */
function useModels(sessionId: string | undefined): readonly ModelInfo[] {
  const { codeModels, chatModels } = useSessionConfigStore((state) => selectEffectiveModels(state, sessionId));
  return useMemo(() => [...codeModels, ...chatModels], [codeModels, chatModels]);
}

interface AgentTimelineProps {
  pinUserMessages?: boolean;
}

export const AgentTimeline = memo(function AgentTimeline({ pinUserMessages = false }: AgentTimelineProps) {
  const sessionId = useActiveSession((session) => session?.sessionId);
  const { timeline = NO_ROWS, toolCalls, wakeStartIndex } = useSubagentResumeTimeline(sessionId);
  const streamingId = useActiveSession((session) => (session?.streamPhase === 'idle' ? undefined : session?.streamingMessageId));
  /** The first row of the turn that runs. */
  const liveFrom = useActiveSession((session) =>
    session && isTurnLive(session) ? (session.turnStartIndex ?? currentTurnStartIndex(session)) : undefined,
  );
  const models = useModels(sessionId);
  const [growing] = useState(() => new GrowingBlocks());
  const blocks = useMemo(() => growing.of(timeline), [growing, timeline]);
  const [known] = useState(() => new KnownRows());
  useLayoutEffect(() => known.remember(timeline), [known, timeline]);

  if (blocks.length === 0) return wakeStartIndex === 0 ? <ResumeReasonMarker /> : null;
  const drawn: ReactNode[] = [];
  let start = 0;
  for (const block of blocks) {
    const end = start + block.items.length;
    const isLast = end === timeline.length;
    const isLive = liveFrom !== undefined && (end > liveFrom || isLast);
    const wakesHere = wakeStartIndex !== undefined && wakeStartIndex >= start && (wakeStartIndex < end || isLast);
    drawn.push(
      <Block
        key={itemKey(block.items[0]!)}
        block={block}
        toolCalls={toolCalls}
        models={models}
        known={known}
        pinUserMessages={pinUserMessages}
        isLast={isLast}
        wakeAt={wakesHere ? wakeStartIndex - start : undefined}
        // Only the running turn's blocks get what changes with it.
        liveFrom={isLive ? liveFrom - start : undefined}
        next={isLive ? timeline[end] : undefined}
        streamingId={isLive ? streamingId : undefined}
      />,
    );
    start = end;
  }
  return drawn;
});

interface BlockProps {
  block: TimelineBlock;
  toolCalls: ToolCallLookup;
  models: readonly ModelInfo[];
  known: KnownRows;
  pinUserMessages: boolean;
  isLast: boolean;
  /** Indices in the block. */
  wakeAt: number | undefined;
  liveFrom: number | undefined;
  /** The row that follows the block. */
  next: TimelineItem | undefined;
  streamingId: string | undefined;
}

/** The browser lays out and paints it only near the view. The room at its edges is for the outline of what has the focus. */
const UNSEEN_COSTS_NOTHING = '-m-1 p-1 empty:hidden [contain-intrinsic-height:auto_80px] [content-visibility:auto]';

/** What can be done with a reply shows in the gap below it, and takes no room of its own before the last row. */
const ACTIONS_IN_GAP = '-mb-7';

const partKey = (part: BlockPart): string => {
  if (part.type === 'wake') return part.type;
  return itemKey(part.type === 'row' ? part.item : part.items[0]!);
};

const Block = memo(function Block(props: BlockProps) {
  const { block, toolCalls, pinUserMessages, isLast, wakeAt } = props;
  const parts = useMemo(() => partsOfBlock(block, toolCalls, wakeAt), [block, toolCalls, wakeAt]);
  return (
    <div {...(block.userItem && { [PROMPT_ANCHOR_ATTR]: block.userItem.id })} className="flex flex-col gap-5">
      {parts.map((part) => {
        const drawn = drawPart(part, props);
        const item = part.type === 'row' ? part.item : undefined;
        if (pinUserMessages && item && item === block.userItem) return drawn;
        const hasGap = item?.kind === 'assistant-message' && !(isLast && item === block.items.at(-1));
        return <div key={partKey(part)} className={cn(UNSEEN_COSTS_NOTHING, hasGap && ACTIONS_IN_GAP)}>{drawn}</div>;
      })}
    </div>
  );
});

function drawPart(part: BlockPart, props: BlockProps): ReactNode {
  switch (part.type) {
    case 'wake':
      return <ResumeReasonMarker />;
    case 'artifacts':
      return (
        <div className="flex flex-col gap-1 text-sm">
          <span className="text-muted-foreground">Created:</span>
          <div className="flex max-h-30 flex-col items-start gap-1 overflow-y-auto overscroll-contain">
            {part.items.map(({ id }) => <GeneratedArtifactRow key={id} id={id} />)}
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
          mayGoOn={isLive && next?.kind !== 'assistant-message'}
          entryAnimate={(item) => isLive && known.isNew(item)}
        />
      );
    }
    case 'row':
      return drawRow(part.item, props);
  }
}

function drawRow(item: TimelineItem, { block, models, known, pinUserMessages, isLast, liveFrom, streamingId }: BlockProps): ReactNode {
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
          models={models}
          pinUserMessages={pinUserMessages}
          streaming={item.id === streamingId}
          isLastItem={isLast && item === block.items.at(-1)}
          shouldAnimate={liveFrom !== undefined && known.isNew(item)}
        />
      );
    default:
      return null;
  }
}
