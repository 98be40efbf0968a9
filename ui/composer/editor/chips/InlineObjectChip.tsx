// Renders a command or a mentioned file in the prompt.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { useLexicalNodeSelection } from '@lexical/react/useLexicalNodeSelection';
import { $addUpdateTag, type NodeKey, SKIP_SCROLL_INTO_VIEW_TAG } from 'lexical';
import type { ComponentProps, SyntheticEvent } from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { focusEditor } from '../promptText';
import { renderChipIcon } from './icons';

/** The frame of every chip. It shows a ring while the chip is selected with the arrow keys. */
export function ChipFrame({ nodeKey, className, ...props }: ComponentProps<'span'> & { nodeKey: NodeKey }) {
  const [editor] = useLexicalComposerContext();
  const [isSelected] = useLexicalNodeSelection(nodeKey);
  return (
    <span
      // A click leaves the caret in the text. Inside the chip, it would lose what the user types.
      onMouseDown={(event) => {
        event.preventDefault();
        editor.update(() => {
          // Otherwise, the chip would move away from the pointer, and the click would miss it.
          $addUpdateTag(SKIP_SCROLL_INTO_VIEW_TAG);
          focusEditor(editor);
        });
      }}
      className={cn(
        // The ring is drawn inside the chip, because the edge of the field would cut it off.
        'inline-flex max-w-full rounded-md align-top -outline-offset-1',
        isSelected && 'bg-accent-soft outline-1 outline-accent',
        className,
      )}
      {...props}
    />
  );
}

interface InlineObjectChipProps {
  nodeKey: NodeKey;
  objectType: string;
  payload: string;
  displayLabel?: string;
  icon?: string;
  ariaLabel?: string;
  onClick(): void;
}

function stopEvent(event: SyntheticEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

export function InlineObjectChip(props: InlineObjectChipProps) {
  const { nodeKey, objectType, payload, displayLabel, icon, ariaLabel, onClick } = props;
  const label = (displayLabel ?? payload.replace(/^\//, '')).replace(':', ': ');
  const activate = (event: SyntheticEvent) => {
    stopEvent(event);
    onClick();
  };
  return (
    <ChipFrame
      nodeKey={nodeKey}
      role="button"
      tabIndex={0}
      title={payload}
      aria-label={ariaLabel ?? `Edit ${objectType} ${label}`}
      onClick={activate}
      onKeyDown={(event) => (event.key === 'Enter' || event.key === ' ') && activate(event)}
      onKeyUp={(event) => event.key === ' ' && stopEvent(event)}
      className="cursor-pointer items-center gap-1 px-0.5 text-accent underline-offset-2 hover:underline"
    >
      {renderChipIcon(icon, objectType, 'size-3.5')}
      <span className="truncate">{label}</span>
    </ChipFrame>
  );
}
