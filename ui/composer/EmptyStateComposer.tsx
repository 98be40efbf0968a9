// The composer of a session that does not exist yet: its first prompt, and how it starts.
import { useCallback, useEffect, useMemo, useRef, useState } from 'react';
import { LOCAL_SESSION_ENVIRONMENT, type PermissionMode } from '@/shared/types/session';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useSessionStore, useSessionStoreRef } from '@/ui/foundation/session/modeSession';
import { showToast } from '@/ui/foundation/toast';
import { useConfig } from '@/ui/foundation/useConfig';
import { useAvailableCommands, usePrewarmCommandDiscovery } from './availableCommands';
import { composeDraft, useSlotAttachments, useSlotChoices } from './composeDraft';
import { Composer } from './Composer';
import type { RichEditorHandle } from './editor/RichEditor';
import { makeInlineAttachHandler } from './inlineAttach';
import type { NewSessionInput } from './newSession';
import { stageAttachment } from './stageAttachments';

const MODE_COPY = {
  chat: { title: 'New chat prompt input', placeholder: 'Ask anything…' },
} as const;

export interface EmptyStateComposerProps {
  mode: keyof typeof MODE_COPY;
  /**
   * Creates the session and sends its first prompt; it may take as long as the turn. The composer is emptied at once.
   * What was typed since goes to the new session with `composeDraft(store).moveTo(sessionId)`. Fails when there is no
   * session: text and attachments then come back, and the user is told.
   */
  onSubmit(input: NewSessionInput): Promise<void> | void;
}

export function EmptyStateComposer({ mode, onSubmit }: EmptyStateComposerProps) {
  const store = useSessionStoreRef();
  const draft = useMemo(() => composeDraft(store), [store]);
  const text = useSessionStore((state) => state.composeDrafts[draft.key] ?? '');
  const attachments = useSlotAttachments(draft.slot);
  const { codeDefaults, chatDefaults } = useConfig();
  const defaults = resolveModeDefaults(mode, codeDefaults, chatDefaults);
  const { model = defaults.model, permissionMode = defaults.permissionMode } = useSlotChoices(draft.slot);
  const cwd = usePrewarmCommandDiscovery(mode);
  const { availableCommands, isLoadingCommands } = useAvailableCommands({ sessionId: null, cwd });
  useEffect(() => draft.leave, [draft]);
  const [isSubmitting, setSubmitting] = useState(false);

  const editor = useRef<RichEditorHandle>(null);
  const stage = useCallback(
    async (file: File, name: string) => {
      const attachment = await stageAttachment(file, name);
      draft.attach(attachment);
      return attachment.path;
    },
    [draft],
  );
  const attachFile = (file: File, name: string) => makeInlineAttachHandler(editor, undefined, stage)(file, name);

  async function submit() {
    if (isSubmitting || text.trim() === '') return;
    setSubmitting(true);
    const prompt = draft.take();
    try {
      await onSubmit({
        description: prompt.text.trim(),
        permissionMode,
        model,
        attachments: prompt.attachments,
        environment: LOCAL_SESSION_ENVIRONMENT,
        isWorktree: false,
      });
    } catch (error) {
      console.error('Failed to submit', error);
      draft.giveBack(prompt);
      showToast('error', errorMessage(error));
    } finally {
      setSubmitting(false);
    }
  }

  return (
    <div className="flex min-h-0 flex-1 flex-col justify-center">
      <Composer
        scope={mode}
        {...MODE_COPY[mode]}
        editorRef={editor}
        autoFocus
        value={text}
        onChange={draft.setText}
        onSubmit={() => void submit()}
        canSubmit={!isSubmitting}
        availableCommands={availableCommands}
        isLoadingCommands={isLoadingCommands}
        model={model}
        onModelChange={(chosen) => draft.choose({ model: chosen })}
        permissionMode={permissionMode}
        onPermissionModeChange={(chosen) => draft.choose({ permissionMode: chosen as PermissionMode })}
        attachments={attachments}
        onAttachFile={attachFile}
        onRemoveAttachment={draft.detach}
      />
      {/* Always there, so that nothing moves. */}
      <div className="flex h-6 items-end justify-center">{isSubmitting && <PreparingSessionIndicator />}</div>
    </div>
  );
}

export const PreparingSessionIndicator = () => (
  <div role="status" className="flex animate-fade-in items-center gap-2 text-xs text-muted-foreground">
    <Spinner size="sm" className="text-accent" />
    Preparing your session…
  </div>
);
