// One tool call of the agent: what it does, on what, and on demand what went in and came out.
import { useState, type ReactNode } from 'react';
import { isTodoToolName } from '@/shared/tools/toolNames';
import { extractCommand } from '@/ui/components/markdown/fileReferences';
import { cn } from '@/ui/foundation/kit/cn';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { useAutoScrollBottom } from '@/ui/foundation/useAutoScrollBottom';
import { useActiveSession } from '../activeSession';
import { AnimatedCollapse } from '../controls/AnimatedCollapse';
import { ToolCallHeader } from '../controls/ToolCallHeader';
import { useAutoCollapse } from '../controls/useAutoCollapse';
import { ToolCallIO } from './ToolCallIO';
import { toolSummary } from './toolSummary';
import { EXECUTE_NAMES, toolTitle } from './toolVerbs';

export interface WorkCardProps {
  /** The card comes in with a movement; only its first value counts. */
  animate?: boolean;
  /** The user opened the card; closing it isn't told. */
  onUserExpand?: () => void;
}

const THINK_NAME = 'think';

/** The frame of every card. */
export function ToolCallShell({ animate = false, children }: { animate?: boolean; children: ReactNode }) {
  const [enters] = useState(animate);
  return <div className={cn('flex min-w-0 flex-col', enters && 'animate-rise-in')}>{children}</div>;
}

export function ToolCallTitle({ call }: { call: Pick<ToolCallState, 'name' | 'status' | 'args'> }) {
  const isWorking = call.status === 'pending' || call.status === 'running';
  return (
    <>
      <span className="truncate">{toolTitle(call)}</span>
      {call.status === 'error' && <span className="text-destructive">Error</span>}
      {isWorking && <Spinner size="sm" className="text-muted-foreground" />}
    </>
  );
}

/** One line of a command or path, cut where the room ends. */
const SummaryLine = ({ text, title = text }: { text: string; title?: string }) => (
  <div title={title} className="truncate font-mono text-xs leading-5 text-muted-foreground">
    {text}
  </div>
);

const hasErrorText = ({ status, content }: ToolCallState): boolean => status === 'error' && content.trim() !== '';

export function ToolCall({ toolCallId, ...props }: WorkCardProps & { toolCallId: string }) {
  const call = useSessionRow('toolCalls', toolCallId);
  if (!call || call.name === THINK_NAME) return null;
  const Card = EXECUTE_NAMES.includes(call.name) ? ExecuteToolCall : GenericToolCall;
  return <Card call={call} {...props} />;
}

function GenericToolCall({ call, animate, onUserExpand }: WorkCardProps & { call: ToolCallState }) {
  const cwd = useActiveSession((session) => session?.cwd);
  const [open, setOpen] = useState(false);
  const isTitleOnly = isTodoToolName(call.name) && call.status !== 'error';
  const hasArgs = Object.keys(call.args).length > 0;
  const hasDetails = !isTitleOnly && (hasArgs || call.content !== '');
  const { text, fileRef } = isTitleOnly ? {} : toolSummary(call, cwd);

  const toggle = () => {
    if (!open) onUserExpand?.();
    setOpen(!open);
  };
  return (
    <ToolCallShell animate={animate}>
      <ToolCallHeader open={open} onToggle={toggle} status={call.status} expandable={hasDetails}>
        <ToolCallTitle call={call} />
      </ToolCallHeader>
      {text && <SummaryLine text={text} title={fileRef?.path} />}
      {hasDetails && (
        <AnimatedCollapse open={open}>
          <Details call={call} showInput={hasArgs} />
        </AnimatedCollapse>
      )}
    </ToolCallShell>
  );
}

function Details({ call, showInput }: { call: ToolCallState; showInput: boolean }) {
  const input = JSON.stringify(call.args, null, 2);
  const inputRef = useAutoScrollBottom([input]);
  const outputRef = useAutoScrollBottom([call.content.length]);
  return (
    <ToolCallIO
      input={input}
      output={call.content}
      showInput={showInput}
      isError={hasErrorText(call)}
      inputRef={inputRef}
      outputRef={outputRef}
    />
  );
}

/** A command: open while it runs, so that its output can be followed. */
function ExecuteToolCall({ call, animate, onUserExpand }: WorkCardProps & { call: ToolCallState }) {
  const [open, setOpen] = useAutoCollapse(call.status === 'done' || call.status === 'error');
  const command = extractCommand(call.args);
  const toggle = () => {
    if (!open) onUserExpand?.();
    setOpen(!open);
  };
  return (
    <ToolCallShell animate={animate}>
      <ToolCallHeader open={open} onToggle={toggle} status={call.status}>
        <ToolCallTitle call={call} />
      </ToolCallHeader>
      {command && <SummaryLine text={command.split('\n', 1)[0]!} title={command} />}
      <AnimatedCollapse open={open}>
        <TerminalIO call={call} command={command} />
      </AnimatedCollapse>
    </ToolCallShell>
  );
}

function TerminalIO({ call, command }: { call: ToolCallState; command: string }) {
  const outputRef = useAutoScrollBottom([call.content.length]);
  return (
    <ToolCallIO
      input={command}
      output={call.content}
      showInput={Object.keys(call.args).length > 0}
      inputLabel="$"
      inputBold
      isError={hasErrorText(call)}
      outputRef={outputRef}
    />
  );
}
