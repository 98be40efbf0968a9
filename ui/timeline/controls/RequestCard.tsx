// The content of a request card: the name of the subagent that is asking, a header that collapses the card, and the
// body.
import { useEffect, useId, useState, type ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { announce } from '@/ui/foundation/kit/StatusRegion';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { AnimatedCollapse } from './AnimatedCollapse';
import { FoldChevron } from './FoldChevron';

export const REQUEST_CARD_CLASS = 'shrink-0 animate-rise-in rounded-xl border bg-surface shadow-md';

interface RequestContentProps {
  sessionId: string;
  subagentSessionId?: string;
  /** Follows "Collapse" or "Expand" in the header's accessible name. */
  name: string;
  /** Announced by screen readers when the card appears. */
  announcement: string;
  heading: ReactNode;
  children: ReactNode;
}

export function RequestContent(props: RequestContentProps) {
  const { sessionId, subagentSessionId, name, announcement, heading, children } = props;
  const [open, setOpen] = useState(true);
  const bodyId = useId();
  const spoken = subagentSessionId ? `Subagent: ${announcement}` : announcement;
  useEffect(() => {
    // If one of the card's fields has received the focus, screen readers read the card anyway.
    if (!document.getElementById(bodyId)?.contains(document.activeElement)) announce(spoken);
  }, [bodyId, spoken]);
  return (
    <>
      {subagentSessionId && <ChildLine parentId={sessionId} childId={subagentSessionId} />}
      <button
        type="button"
        aria-expanded={open}
        aria-controls={open ? bodyId : undefined}
        aria-label={`${open ? 'Collapse' : 'Expand'} ${name}`}
        onClick={() => setOpen(!open)}
        className="group flex w-full items-start gap-2 rounded-sm px-1 text-left text-sm [&>svg]:mt-0.5"
      >
        <span aria-hidden className="mt-1.75 size-1.5 shrink-0 rounded-full bg-attention" />
        {heading}
        <FoldChevron open={open} />
      </button>
      <AnimatedCollapse open={open} keepMounted id={bodyId}>
        {children}
      </AnimatedCollapse>
    </>
  );
}

function ChildLine({ parentId, childId }: { parentId: string; childId: string }) {
  const title = useSubagentStore(({ parents }) => parents[parentId]?.children[childId]?.association.title);
  return (
    <div className="mb-1 truncate px-1 text-xs text-muted-foreground">{`Child: ${showInvisibleCharacters(title || childId)}`}</div>
  );
}
