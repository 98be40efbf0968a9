// Plain fields for prompts, until the composer is there.
import { useState, type KeyboardEvent } from 'react';
import { CHAT_DEFAULT_MODEL_ID } from '@/shared/constants/models';
import { DEFAULT_PERMISSION_MODE } from '@/shared/types/session';
import { ipc } from '@/ui/foundation/ipc';
import { Button } from '@/ui/foundation/kit/Button';
import { useSessionStore } from '@/ui/foundation/session/modeSession';
import { activeSession, isTurnLive } from '@/ui/foundation/session/sessionRecord';
import { useChatSessionStore } from '@/ui/foundation/session/sessionStore';
import type { FirstPrompt } from './newChat';

function Field({ onSend }: { onSend(text: string): void }) {
  const [text, setText] = useState('');
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    if (text.trim() === '') return;
    setText('');
    onSend(text.trim());
  };
  return (
    <textarea
      autoFocus
      rows={2}
      aria-label="Prompt"
      placeholder="Ask anything…"
      value={text}
      onChange={(event) => setText(event.target.value)}
      onKeyDown={onKeyDown}
      className="w-full resize-none rounded-xl border bg-surface px-4 py-3 text-base shadow-md outline-none"
    />
  );
}

const promptOf = (description: string): FirstPrompt => ({
  description,
  model: CHAT_DEFAULT_MODEL_ID,
  permissionMode: DEFAULT_PERMISSION_MODE,
  attachments: [],
});

export const FirstPromptComposer = ({ onSubmit }: { onSubmit(prompt: FirstPrompt): void }) => (
  <div className="mx-auto grid w-full max-w-200 flex-1 place-items-center px-4">
    <Field onSend={(text) => onSubmit(promptOf(text))} />
  </div>
);

export function PromptComposer() {
  const live = useSessionStore((state) => !!activeSession(state) && isTurnLive(activeSession(state)!));
  const sessionId = useSessionStore((state) => state.activeSessionId);
  const send = (text: string) => {
    if (!sessionId) return;
    useChatSessionStore.getState().addUserMessage(sessionId, text);
    const { model, permissionMode } = promptOf(text);
    void ipc.send({ text }, { scope: 'chat', permissionMode, modelId: model, cwd: '' }, sessionId);
  };
  return (
    <div className="flex flex-col items-end gap-2">
      <Field onSend={send} />
      {live && sessionId && <Button size="sm" variant="outline" onClick={() => void ipc.abort(sessionId)}>Stop</Button>}
    </div>
  );
}
