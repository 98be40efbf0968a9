// The list of suggestions above the caret or a chip. The focus stays in the editor, so that no keystroke is lost and no
// composition is interrupted.
import { useLexicalComposerContext } from '@lexical/react/LexicalComposerContext';
import { Popover } from 'radix-ui';
import { useEffect, useId, useLayoutEffect, useRef, useState, type ReactNode } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { cn } from '@/ui/foundation/kit/cn';
import { MENU_ITEM, MENU_SURFACE } from '@/ui/foundation/kit/menuClasses';
import { BrowserOverlayGuard } from '@/ui/foundation/kit/overlayGuard';
import { PathText } from '@/ui/foundation/kit/PathText';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { useInlineObjectDropdown, type DropdownKeys, type InlineObjectItem } from './useInlineObjectDropdown';

const optionId = (id: string): string => `inline-object-option-${encodeURIComponent(id)}`;

interface InlineObjectDropdownProps<T> extends DropdownKeys<T> {
  /** The accessible name. */
  label: string;
  /** Highlighted in the labels. */
  query?: string;
  /** The current choice, which is highlighted first. */
  selectedId?: string;
  isLoading?: boolean;
  /** If this returns nothing, the list stays where it was. */
  getAnchorRect(): DOMRect | undefined;
  /** The user pressed or focused something outside the list. */
  onLeave(target: Node): void;
}

/**
 * The list is open as long as it is mounted. Without anything to show, it renders nothing but still handles its keys.
 */
export function InlineObjectDropdown<T>(props: InlineObjectDropdownProps<T>) {
  const { label, items, query, selectedId, isLoading, onSelect, onLeave } = props;
  const [editor] = useLexicalComposerContext();
  const listId = useId();
  const anchor = useAnchor(props.getAnchorRect);
  const selectedIndex = items.findIndex(({ id }) => id === selectedId);
  const { highlight, pointAt } = useInlineObjectDropdown(editor, props, Math.max(selectedIndex, 0));
  const highlighted = items[highlight.index];
  const activeId = highlighted && optionId(highlighted.id);

  useEffect(() => {
    const field = editor.getRootElement();
    if (!field || !activeId) return;
    field.setAttribute('aria-controls', listId);
    field.setAttribute('aria-activedescendant', activeId);
    return () => {
      field.removeAttribute('aria-controls');
      field.removeAttribute('aria-activedescendant');
    };
  }, [editor, listId, activeId]);

  if (items.length === 0 && !isLoading) return null;
  return (
    <Popover.Root open>
      <Popover.Anchor virtualRef={anchor} />
      <Popover.Portal>
        <Popover.Content
          id={listId}
          role="listbox"
          aria-label={label}
          aria-busy={isLoading}
          side="top"
          align="start"
          sideOffset={6}
          // Keeps clear of the top bar.
          collisionPadding={{ top: 56, right: 8, bottom: 8, left: 8 }}
          updatePositionStrategy="always"
          onOpenAutoFocus={keepEditorFocus}
          onCloseAutoFocus={keepEditorFocus}
          onMouseDown={keepEditorFocus}
          onPointerDownOutside={({ target }) => target instanceof Node && onLeave(target)}
          onFocusOutside={({ target }) => {
            if (target instanceof Node && !editor.getRootElement()?.contains(target)) onLeave(target);
          }}
          className={cn(
            MENU_SURFACE,
            'max-h-[min(15rem,var(--radix-popover-content-available-height))] w-96 max-w-[calc(100vw-1rem)] scroll-py-1',
          )}
        >
          <BrowserOverlayGuard />
          {items.map((item, index) => (
            <Option
              key={item.id}
              item={item}
              query={query}
              isSelected={index === selectedIndex}
              isHighlighted={item === highlighted}
              scrollsIntoView={item === highlighted && !highlight.byPointer}
              onPoint={() => pointAt(index)}
              onClick={() => onSelect(item)}
            />
          ))}
          {isLoading && (
            <div className="grid h-7 place-items-center text-muted-foreground">
              <Spinner />
            </div>
          )}
        </Popover.Content>
      </Popover.Portal>
    </Popover.Root>
  );
}

const keepEditorFocus = (event: { preventDefault(): void }) => event.preventDefault();

function useAnchor(getRect: () => DOMRect | undefined) {
  const latest = useRef(getRect);
  useLayoutEffect(() => {
    latest.current = getRect;
  });
  const [anchor] = useState(() => {
    let rect = new DOMRect();
    return { current: { getBoundingClientRect: () => (rect = latest.current() ?? rect) } };
  });
  return anchor;
}

interface OptionProps {
  item: InlineObjectItem<unknown>;
  query?: string;
  isSelected: boolean;
  isHighlighted: boolean;
  scrollsIntoView: boolean;
  onPoint(): void;
  onClick(): void;
}

const scrollIntoView = (option: HTMLElement | null) => void option?.scrollIntoView({ block: 'nearest' });

function Option({ item, query, isSelected, isHighlighted, scrollsIntoView, onPoint, onClick }: OptionProps) {
  return (
    <div
      ref={scrollsIntoView ? scrollIntoView : undefined}
      id={optionId(item.id)}
      role="option"
      aria-selected={isHighlighted}
      aria-current={isSelected || undefined}
      data-highlighted={isHighlighted || undefined}
      onPointerMove={onPoint}
      onClick={onClick}
      // There may be hundreds of commands, so only those in view are laid out.
      className={cn(
        MENU_ITEM,
        '[contain-intrinsic-size:auto_2.5rem] [content-visibility:auto]',
        isSelected && !isHighlighted && 'bg-accent-soft',
      )}
    >
      {item.icon}
      <div className="min-w-0 flex-1">
        <PathText path={item.label}>
          <HighlightedLabel label={showInvisibleCharacters(item.label)} query={query} />
        </PathText>
        {item.description && (
          <div {...USER_CONTENT} className="line-clamp-2 text-xs text-muted-foreground">
            {showInvisibleCharacters(item.description)}
          </div>
        )}
      </div>
    </div>
  );
}

function HighlightedLabel({ label, query }: { label: string; query?: string }): ReactNode {
  const start = query ? label.toLowerCase().indexOf(query.toLowerCase()) : -1;
  if (!query || start < 0) return label;
  const end = start + query.length;
  return (
    <>
      {label.slice(0, start)}
      <mark className="bg-transparent font-medium text-accent">{label.slice(start, end)}</mark>
      {label.slice(end)}
    </>
  );
}
