// One tool call of the agent: what it does and to what, with its input and output on demand.
import { isTodoToolName } from '@/shared/tools/toolNames';
import { extractCommand } from '@/ui/components/markdown/fileReferences';
import { useSessionRow } from '@/ui/foundation/session/modeSession';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { useAutoScrollBottom } from '@/ui/foundation/useAutoScrollBottom';
import { useDisplayCwd } from '../activeSession';
import { AnimatedCollapse } from '../controls/AnimatedCollapse';
import { ToolCallHeader } from '../controls/ToolCallHeader';
import { useAutoCollapse } from '../controls/useAutoCollapse';
import {
  FileLink,
  hasErrorText,
  SummaryLine,
  ToolCallShell,
  ToolCallTitle,
  useDetailsToggle,
  type WorkCardProps,
} from './cardParts';
import { EditToolCard } from './EditToolCard';
import { ToolCallIO } from './ToolCallIO';
import { toolSummary } from './toolSummary';
import { EDIT_NAMES, EXECUTE_NAMES } from './toolVerbs';

const THINK_NAME = 'think';

export function ToolCall({ toolCallId, ...props }: WorkCardProps & { toolCallId: string }) {
  const call = useSessionRow('toolCalls', toolCallId);
  if (!call || call.name === THINK_NAME) return null;
  if (EDIT_NAMES.includes(call.name)) return <EditToolCard call={call} {...props} />;
  const Card = EXECUTE_NAMES.includes(call.name) ? ExecuteToolCall : GenericToolCall;
  return <Card call={call} {...props} />;
}

function GenericToolCall({ call, animate, onUserExpand }: WorkCardProps & { call: ToolCallState }) {
  const cwd = useDisplayCwd();
  const [open, toggle] = useDetailsToggle(onUserExpand);
  const isTitleOnly = isTodoToolName(call.name) && call.status !== 'error';
  const hasArgs = Object.keys(call.args).length > 0;
  const hasDetails = !isTitleOnly && (hasArgs || call.content !== '');
  const { text, fileRef } = isTitleOnly ? {} : toolSummary(call, cwd);

  return (
    <ToolCallShell animate={animate}>
      <ToolCallHeader open={open} onToggle={toggle} status={call.status} expandable={hasDetails}>
        <ToolCallTitle call={call} />
      </ToolCallHeader>
      {text && (fileRef ? <FileLink fileRef={fileRef} text={text} cwd={cwd} /> : <SummaryLine text={text} />)}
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
  const outputRef = useAutoScrollBottom([call.content]);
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

/** A command. Its card is open while it runs, so that the user can follow the output. */
function ExecuteToolCall({ call, animate, onUserExpand }: WorkCardProps & { call: ToolCallState }) {
  const [open, setOpen, markTouched] = useAutoCollapse(call.status === 'done' || call.status === 'error');
  const command = extractCommand(call.args);
  /** The user is reading the output, or selecting a part of it, so the card must not collapse when the command ends. */
  const stayOpen = () => {
    markTouched();
    onUserExpand?.();
  };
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
        <div
          onPointerDown={stayOpen}
          onWheel={({ deltaY, target }) => {
            // If the output can't scroll up, the wheel scrolls the conversation.
            if (deltaY < 0 && (target as Element).closest('[data-scroll-top=true]')) stayOpen();
          }}
        >
          <TerminalIO call={call} command={command} />
        </div>
      </AnimatedCollapse>
    </ToolCallShell>
  );
}

function TerminalIO({ call, command }: { call: ToolCallState; command: string }) {
  const outputRef = useAutoScrollBottom([call.content]);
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
