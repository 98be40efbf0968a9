// One model of the searchable menu, with a flyout for its thinking levels. Unlike a submenu, the flyout only opens on
// request, because the row itself is a choice.
import { DropdownMenu as Primitive } from 'radix-ui';
import { useEffect, useRef, useState, type KeyboardEvent, type SyntheticEvent } from 'react';
import type { ModelThinking } from '@/shared/types/capabilities';
import { cn } from '@/ui/foundation/kit/cn';
import {
  ChoiceMark,
  DropdownMenuItem,
  DropdownMenuPortal,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
} from '@/ui/foundation/kit/DropdownMenu';
import { MENU_ITEM, WINDOW_MARGIN } from '@/ui/foundation/kit/menuClasses';
import { ChoiceText } from './ChoiceMenu';
import { formatThinkingLevel, informationalCopy, listsLevels, type ModelOption } from './modelOptions';

const FLYOUT_WIDTH = 282;
/** The distance from the row, which is inset by 4 pixels in its menu. */
const FLYOUT_GAP = 8;

/** The width of the Edit button. Every row reserves it, so that the levels stay aligned wherever the pointer is. */
const EDIT_ROOM = '-mr-1 w-8.5 shrink-0';

/** Prevents the menu's own handling of an event. */
const preventMenuHandling = (event: SyntheticEvent) => event.preventDefault();

interface ModelRowProps {
  id: string;
  option: ModelOption;
  isSelected: boolean;
  isActive: boolean;
  /** Set while the flyout is open. */
  flyoutRequest: object | undefined;
  onFocus(): void;
  onHover(row: HTMLElement): void;
  onStep(by: 1 | -1): void;
  onChoose(): void;
  onEdit(): void;
  onLevel(level: string): void;
  onFlyoutClose(): void;
}

export function ModelRow(props: ModelRowProps) {
  const { id, option, isSelected, isActive, flyoutRequest, onFocus, onHover, onStep, onChoose, onEdit } = props;
  const { label, disabled, thinkingLabel, thinkingFlyout, canEditThinking = false } = option;
  const [row, setRow] = useState<HTMLDivElement | null>(null);
  const editButton = useRef<HTMLButtonElement>(null);

  function handleKey(event: KeyboardEvent) {
    const presses = event.key === 'Enter' || event.key === ' ';
    if (event.key === 'ArrowDown' || event.key === 'ArrowUp') onStep(event.key === 'ArrowDown' ? 1 : -1);
    else if (event.key === 'ArrowRight' || (presses && event.target === editButton.current)) onEdit();
    else if (presses) onChoose();
    else return;
    preventMenuHandling(event);
  }

  const Row = thinkingFlyout ? Primitive.SubTrigger : Primitive.Item;
  return (
    <DropdownMenuSub open={flyoutRequest !== undefined} onOpenChange={(open) => !open && props.onFlyoutClose()}>
      <Row
        ref={setRow}
        id={id}
        disabled={disabled}
        textValue={label}
        aria-current={isSelected || undefined}
        onFocus={onFocus}
        onKeyDown={handleKey}
        onClick={(event) => {
          preventMenuHandling(event);
          if (!disabled) onChoose();
        }}
        onPointerMove={(event) => {
          preventMenuHandling(event);
          onHover(event.currentTarget);
        }}
        onPointerLeave={preventMenuHandling}
        className={cn(MENU_ITEM, 'group/row', isSelected && 'bg-hover', isActive && 'bg-selected')}
      >
        <ChoiceText choice={option} aside={thinkingLabel} />
        <ChoiceMark isChosen={isSelected} />
        {thinkingFlyout && (
          <button
            ref={editButton}
            type="button"
            tabIndex={-1}
            aria-label={`Edit Thinking level for ${label}`}
            onClick={(event) => {
              event.stopPropagation();
              onEdit();
            }}
            className={cn(
              EDIT_ROOM,
              'invisible h-5 rounded-sm text-xs text-muted-foreground hover:bg-selected hover:text-foreground',
              'group-focus-within/row:visible group-hover/row:visible group-aria-expanded/row:visible',
            )}
          >
            Edit
          </button>
        )}
        {thinkingLabel && !thinkingFlyout && <span className={EDIT_ROOM} />}
      </Row>
      {thinkingFlyout && (
        <DropdownMenuPortal>
          <ThinkingLevelFlyout
            thinking={thinkingFlyout}
            canEdit={canEditThinking}
            rowId={id}
            row={row}
            focusRequest={flyoutRequest}
            onLevel={props.onLevel}
            onBack={() => {
              editButton.current?.focus();
              props.onFlyoutClose();
            }}
          />
        </DropdownMenuPortal>
      )}
    </DropdownMenuSub>
  );
}

/** If neither side of the row has enough room, the flyout covers the menu as far as necessary. */
function flyoutOffset(row: HTMLElement | null): number {
  if (!row) return FLYOUT_GAP;
  const { left, right } = row.getBoundingClientRect();
  const width = Math.min(FLYOUT_WIDTH, window.innerWidth - 2 * WINDOW_MARGIN);
  const room = Math.max(left, window.innerWidth - right) - WINDOW_MARGIN;
  return Math.min(FLYOUT_GAP, Math.floor(room - width));
}

interface ThinkingLevelFlyoutProps {
  thinking: ModelThinking;
  canEdit: boolean;
  rowId: string;
  row: HTMLElement | null;
  focusRequest: object | undefined;
  onLevel(level: string): void;
  /** Closes only the flyout. */
  onBack(): void;
}

function ThinkingLevelFlyout(props: ThinkingLevelFlyoutProps) {
  const { thinking, canEdit, rowId, row, focusRequest, onLevel, onBack } = props;
  const levels = listsLevels(thinking) ? thinking.levels : [];
  const focusesLevel = canEdit || thinking.availability === 'fixed';
  const focusedLevel = focusesLevel
    ? (levels.find((level) => level === thinking.currentValue) ?? levels[0])
    : undefined;
  const focusTarget = useRef<HTMLDivElement>(null);
  useEffect(() => {
    if (!focusRequest) return undefined;
    const frame = requestAnimationFrame(() => focusTarget.current?.focus());
    return () => cancelAnimationFrame(frame);
  }, [focusRequest]);

  return (
    <DropdownMenuSubContent
      aria-labelledby={rowId}
      sideOffset={flyoutOffset(row)}
      collisionPadding={WINDOW_MARGIN}
      onEscapeKeyDown={(event) => {
        event.preventDefault();
        onBack();
      }}
      onKeyDown={(event) => {
        if (event.key !== 'ArrowLeft') return;
        preventMenuHandling(event);
        onBack();
      }}
      style={{ width: FLYOUT_WIDTH }}
      className="max-h-[min(240px,calc(100vh-2rem))] max-w-[calc(100vw-2rem)]"
    >
      {levels.map((level) => (
        <DropdownMenuItem
          key={level}
          ref={level === focusedLevel ? focusTarget : undefined}
          role="menuitemradio"
          aria-checked={level === thinking.currentValue}
          aria-disabled={!canEdit || undefined}
          onSelect={(event) => (canEdit ? onLevel(level) : event.preventDefault())}
          className={cn('justify-between', !canEdit && 'cursor-not-allowed text-muted-foreground')}
        >
          {formatThinkingLevel(level)}
          <ChoiceMark isChosen={level === thinking.currentValue} />
        </DropdownMenuItem>
      ))}
      {levels.length > 0 && <DropdownMenuSeparator />}
      <div
        ref={focusedLevel === undefined ? focusTarget : undefined}
        role="note"
        tabIndex={-1}
        className="px-2 py-1 text-xs text-pretty text-muted-foreground outline-none"
      >
        {informationalCopy(thinking)}
      </div>
    </DropdownMenuSubContent>
  );
}
