// The card in which the user allows or refuses what the agent wants to do.
import { memo, useMemo } from 'react';
import type { ApprovalOption } from '@/bridge/events';
import { isToolName, TOOL_LABELS } from '@/shared/tools/toolNames';
import type { ToolDiff } from '@/shared/types/toolCall';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Markdown, MAX_MARKDOWN_CHARS } from '@/ui/components/markdown/Markdown';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettlingButtons } from '@/ui/foundation/kit/SettlingButtons';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import type { ApprovalRequest } from '@/ui/foundation/session/types';
import { approvalKey } from '@/ui/foundation/session/prompts';
import { useSubagentStore } from '@/ui/foundation/stores/subagentStore';
import { showToast } from '@/ui/foundation/toast';
import { FilePath } from './cards/cardParts';
import { DiffRows } from './cards/DiffRows';
import { modelOf } from './cards/EditToolCard';
import { LongText } from './cards/LongText';
import { ActionOptionButton } from './controls/ActionOptionButton';
import { RequestCard, RequestContent } from './controls/RequestCard';
import { fadedEdges, useScrollShadow } from './layout/useScrollShadow';
import { previewLine } from './rail/promptTitles';

/** Screen readers announce only this much of a request; the card shows all of it. */
const SPOKEN_CHARS = 1000;

export interface PermissionPromptProps {
  /** The session to answer for; by default the one on screen. */
  sessionId?: string;
  /** The request to show; by default the session's first one. */
  approval?: ApprovalRequest;
}

export const PermissionPrompt = memo(function PermissionPrompt(props: PermissionPromptProps) {
  const sessionId = useSessionStore((state) => props.sessionId ?? state.activeSessionId);
  const pending = useSessionStore((state) => state.sessions[sessionId ?? '']?.pendingApproval);
  const approval = props.approval ?? pending;
  if (!approval || !sessionId) return null;
  // The key gives each request a card of its own, so that the next one opens expanded.
  return <PermissionCard key={approvalKey(approval)} sessionId={sessionId} approval={approval} />;
});

function PermissionCard({ sessionId, approval }: Required<PermissionPromptProps>) {
  const { toolCallId, approvalId, subagentSessionId, name = 'other', args = {}, diffs, options } = approval;
  const store = useSessionStoreRef();
  const label = isToolName(name) ? TOOL_LABELS[name] : showInvisibleCharacters(name);
  const subject = describeSubject(args, diffs);

  const answer = ({ kind, optionId }: ApprovalOption) => {
    ipc.approveToolCall(toolCallId, kind, approvalId, optionId).catch((error: unknown) => {
      // The agent is still waiting, so show the request again.
      showToast('error', errorMessage(error));
      if (subagentSessionId) useSubagentStore.getState().requestApproval(approval);
      else store.getState().applyEvent(approval);
    });
    if (subagentSessionId)
      useSubagentStore.getState().clearApproval(sessionId, subagentSessionId, approvalKey(approval));
    else store.getState().clearApproval(sessionId, approvalKey(approval));
  };

  return (
    <RequestCard className="p-3">
      <RequestContent
        sessionId={sessionId}
        subagentSessionId={subagentSessionId}
        name={`permission request for ${label}`}
        announcement={`${label} requests permission: ${subject}`}
        heading={
          <span className="flex min-w-0 flex-wrap gap-x-2">
            <span className="line-clamp-3 font-medium wrap-anywhere">{label}</span>
            <span className="text-muted-foreground">requests permission</span>
          </span>
        }
      >
        {diffs ? <Changes diffs={diffs} /> : <Arguments args={args} />}
        <SettlingButtons role="group" aria-label="Permission options" className="mt-3 flex flex-wrap gap-2">
          {options.map((option, index) => (
            <ActionOptionButton
              key={index}
              dataKind={option.kind}
              primary={index === 0 && option.kind === 'allow_once'}
              description={`${label}: ${subject}`}
              {...oncePerGesture(() => answer(option))}
            >
              {showInvisibleCharacters(option.label)}
            </ActionOptionButton>
          ))}
        </SettlingButtons>
      </RequestContent>
    </RequestCard>
  );
}

/** What screen readers announce about the request. */
function describeSubject(args: Record<string, unknown>, diffs: readonly ToolDiff[] | undefined): string {
  const texts = Object.entries(args).map(([name, value], _index, { length }) => {
    const text = typeof value === 'string' ? value : JSON.stringify(value);
    return length === 1 ? text : `${name}: ${text}`;
  });
  const subject = (diffs?.map(({ path }) => path) ?? texts).join(', ');
  return showInvisibleCharacters(previewLine(subject, SPOKEN_CHARS));
}

export function summariseArgs(args: unknown): { text: string; isJson: boolean } {
  try {
    return { text: showInvisibleCharacters(JSON.stringify(args, null, 2)), isJson: true };
  } catch {
    return { text: showInvisibleCharacters(String(args)), isJson: false };
  }
}

function Arguments({ args }: { args: Record<string, unknown> }) {
  const { text, isJson } = useMemo(() => summariseArgs(args), [args]);
  const { ref, state } = useScrollShadow();
  const source = `\`\`\`json\n${text}\n\`\`\``;
  return (
    <div className="mt-3 overflow-hidden rounded-lg border bg-code">
      <div ref={ref} {...fadedEdges(state)} className="max-h-32 low:max-h-20 overflow-y-auto">
        {/* Longer Markdown would be truncated. */}
        {isJson && source.length <= MAX_MARKDOWN_CHARS ? (
          <Markdown compact className="markdown-frameless">
            {source}
          </Markdown>
        ) : (
          <pre className="px-3.5 py-2.5 font-mono text-xs leading-5 wrap-anywhere whitespace-pre-wrap">
            <LongText>{text}</LongText>
          </pre>
        )}
      </div>
    </div>
  );
}

/** All files share one scroller, so that the buttons stay visible however many files there are. */
function Changes({ diffs }: { diffs: readonly ToolDiff[] }) {
  const { ref, state } = useScrollShadow();
  return (
    <div
      ref={ref}
      {...fadedEdges(state)}
      className="mt-3 flex max-h-48 flex-col gap-2 overflow-y-auto low:max-h-20 [&_pre]:max-h-none"
    >
      {diffs.map((diff, index) => (
        <div key={index}>
          <FilePath path={diff.path} />
          <DiffRows lines={modelOf(diff).lines} label={`Changes in ${diff.path}`} />
        </div>
      ))}
    </div>
  );
}
