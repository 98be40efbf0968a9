// The four ways to answer a question: yes or no, one choice, several choices, free text.
import { Check } from 'lucide-react';
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettlingButtons } from '@/ui/foundation/kit/SettlingButtons';
import type { ElicitationRequest } from '@/ui/foundation/session/types';
import { ActionOptionButton } from '../controls/ActionOptionButton';
import { fadedEdges, useScrollShadow } from '../layout/useScrollShadow';
import { useAnswerDraft } from './answerDrafts';

interface BodyProps {
  elicitation: ElicitationRequest;
  onSubmit: (value: string | boolean) => void;
  onCancel: () => void;
}

const BODIES = { confirm: ConfirmBody, select: SelectBody, multiSelect: MultiSelectBody, input: InputBody };

export function ElicitationBody(props: BodyProps) {
  const Body = BODIES[props.elicitation.kind];
  return (
    <SettlingButtons>
      <Body {...props} />
    </SettlingButtons>
  );
}

/** The second half of a double click lands on the next question, which has just replaced the answered one. */
const isSecondClick = (event: MouseEvent): boolean => event.detail > 1;

function ConfirmBody({ onSubmit }: BodyProps) {
  return (
    <div role="group" aria-label="Confirm" className="mt-3 flex gap-2 *:min-w-20 *:justify-center">
      {[true, false].map((value) => (
        <ActionOptionButton key={String(value)} {...oncePerGesture(() => onSubmit(value))}>
          {value ? 'Yes' : 'No'}
        </ActionOptionButton>
      ))}
    </div>
  );
}

function SelectBody({ elicitation: { id, options = [] }, onSubmit, onCancel }: BodyProps) {
  const [{ chosen }, update] = useAnswerDraft(id);
  const answer = options.find((_, index) => chosen.includes(index));
  return (
    <AnswerForm answer={answer} onSubmit={onSubmit} onCancel={onCancel}>
      <Options
        label="Select an option"
        options={options}
        chosen={chosen}
        onPick={(index) => update({ chosen: [index] })}
      />
    </AnswerForm>
  );
}

function MultiSelectBody({ elicitation: { id, options = [] }, onSubmit, onCancel }: BodyProps) {
  const [{ chosen }, update] = useAnswerDraft(id);
  const answer = options.filter((_, index) => chosen.includes(index)).join(', ');
  const toggle = (index: number) =>
    update({ chosen: chosen.includes(index) ? chosen.filter((other) => other !== index) : [...chosen, index] });
  return (
    <AnswerForm answer={answer} onSubmit={onSubmit} onCancel={onCancel}>
      <Options label="Select options" several options={options} chosen={chosen} onPick={toggle} />
    </AnswerForm>
  );
}

interface OptionsProps {
  label: string;
  /** Whether more than one option can be chosen. */
  several?: boolean;
  options: readonly string[];
  chosen: readonly number[];
  onPick: (index: number) => void;
}

/** A long list has its own scroller, so that the question and "Submit" stay visible. */
function Options({ label, several, options, chosen, onPick }: OptionsProps) {
  const { ref, state } = useScrollShadow();
  return (
    <div
      ref={ref}
      {...fadedEdges(state)}
      role="group"
      aria-label={label}
      className="-m-1 grid max-h-[max(6rem,50vh-8.5rem)] auto-rows-max gap-1 overflow-y-auto p-1"
    >
      {options.map((option, index) => {
        const isChosen = chosen.includes(index);
        return (
          <ActionOptionButton key={index} active={isChosen} ariaPressed={isChosen} onClick={() => onPick(index)}>
            <span
              aria-hidden
              className={cn(
                'mt-0.5 mr-1 grid size-4 shrink-0 place-items-center self-start border',
                several ? 'rounded-sm' : 'rounded-full',
                isChosen ? 'border-accent bg-accent text-on-accent' : 'border-faint',
              )}
            >
              {isChosen && <Check className="size-3 stroke-3" />}
            </span>
            {showInvisibleCharacters(option)}
          </ActionOptionButton>
        );
      })}
    </div>
  );
}

/**
 * Whether the user is typing in another field. The composer often has the focus although the user isn't typing, so it
 * only counts if it contains text.
 */
function isUserWriting(): boolean {
  const focused = document.activeElement;
  if (focused?.matches('[contenteditable=true]')) return focused.textContent !== '';
  // `[data-view]` is a page in a browser tab. Its fields can't be inspected, so it always counts, even before it is
  // visible.
  return focused?.matches('input, textarea, [data-view], [data-takes-text]') ?? false;
}

/** Other requests can push the field out of the visible part of their list. */
function isInView(field: HTMLTextAreaElement): boolean {
  const { x, y, width, height } = field.getBoundingClientRect();
  return document.elementFromPoint(x + width / 2, y + height / 2) === field;
}

function takeFocus(field: HTMLTextAreaElement | null): void {
  // Don't interrupt a user who is typing: the rest of the sentence, and the Enter after it, would become the answer. The
  // same would happen to the next prompt if a field out of sight had the focus.
  if (!field || isUserWriting() || !isInView(field)) return;
  // Scrolling to the field could hide what a request above it is about, but leave that request's buttons visible.
  field.focus({ preventScroll: true });
  // When a question is shown again, the user continues at the end of the text.
  field.setSelectionRange(field.value.length, field.value.length);
}

function InputBody({ elicitation: { id, placeholder }, onSubmit, onCancel }: BodyProps) {
  const [{ text }, update] = useAnswerDraft(id);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key !== 'Enter' || event.shiftKey || event.nativeEvent.isComposing) return;
    event.preventDefault();
    // A key that is held down would also answer the next question.
    if (!event.repeat) onSubmit(text);
  };
  return (
    <AnswerForm answer={text} onSubmit={onSubmit} onCancel={onCancel}>
      <textarea
        ref={takeFocus}
        rows={2}
        aria-label="Type your answer below:"
        placeholder={placeholder}
        value={text}
        onChange={(event) => update({ text: event.target.value })}
        onKeyDown={onKeyDown}
        className="block w-full resize-none rounded-md border border-border-emphasis bg-surface px-2.5 py-1.5 text-sm -outline-offset-1"
      />
    </AnswerForm>
  );
}

interface AnswerFormProps extends Omit<BodyProps, 'elicitation'> {
  /** Nothing can be submitted while this is undefined. */
  answer: string | undefined;
  children: ReactNode;
}

const AnswerForm = ({ answer, onSubmit, onCancel, children }: AnswerFormProps) => (
  <form
    className="mt-3"
    onSubmit={(event) => {
      event.preventDefault();
      if (answer !== undefined) onSubmit(answer);
    }}
  >
    {children}
    <Actions submitDisabled={answer === undefined} onCancel={onCancel} />
  </form>
);

const Actions = ({ submitDisabled, onCancel }: { submitDisabled: boolean; onCancel: () => void }) => (
  <div className="mt-3 flex justify-between gap-2">
    <Button variant="secondary" size="sm" {...oncePerGesture(onCancel)}>
      Cancel
    </Button>
    <Button
      type="submit"
      size="sm"
      disabled={submitDisabled}
      onClick={(event) => isSecondClick(event) && event.preventDefault()}
      className="min-w-20"
    >
      Submit
    </Button>
  </div>
);
