// A thought of the agent: open while it is streaming, collapsed once it is complete.
import { KeepSelection } from '@/ui/components/markdown/KeepSelection';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import type { ThoughtState } from '@/ui/foundation/session/types';
import { useAutoScrollBottom } from '@/ui/foundation/useAutoScrollBottom';
import { AnimatedCollapse } from '../controls/AnimatedCollapse';
import { durationPhrase } from '../controls/durationPhrase';
import { ToolCallHeader } from '../controls/ToolCallHeader';
import { useAutoCollapse } from '../controls/useAutoCollapse';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';
import { LongText } from './LongText';
import { ToolCallShell, ToolCallTitle, type WorkCardProps } from './cardParts';

export function Thought({ messageId, ...props }: WorkCardProps & { messageId: string }) {
  const thought = useSessionRow('thoughts', messageId);
  return thought && <ThoughtCard thought={thought} {...props} />;
}

function ThoughtCard({ thought, animate, onUserExpand }: WorkCardProps & { thought: ThoughtState }) {
  const { text, done, durationMs } = thought;
  const [open, setOpen] = useAutoCollapse(done);
  const status = done ? 'done' : 'running';
  const duration = done ? durationPhrase(durationMs) : undefined;
  const toggle = () => {
    if (!open) onUserExpand?.();
    setOpen(!open);
  };
  return (
    <ToolCallShell animate={animate}>
      <ToolCallHeader open={open} onToggle={toggle} status={status} expandable={text !== ''}>
        <ToolCallTitle call={{ name: 'think', status, args: {} }} />
        {duration && <span className="-ml-1">{duration}</span>}
      </ToolCallHeader>
      {text !== '' && (
        <AnimatedCollapse open={open}>
          <ThoughtText text={text} />
        </AnimatedCollapse>
      )}
    </ToolCallShell>
  );
}

function ThoughtText({ text }: { text: string }) {
  const { ref, state, box } = useScrollShadow(useAutoScrollBottom([text]));
  return (
    <div
      ref={ref}
      {...fadedEdges(state)}
      className="mt-1 max-h-40 overflow-y-auto border-l pl-3 text-sm wrap-anywhere whitespace-pre-wrap text-muted-foreground"
    >
      <KeepSelection box={box}>
        <LongText>{text}</LongText>
      </KeepSelection>
    </div>
  );
}
