// The model menu with a search field and the thinking levels of each model.
import { X } from 'lucide-react';
import { useEffect, useId, useRef, useState, type KeyboardEvent } from 'react';
import { MenuSearchField } from '@/ui/foundation/kit/MenuSearchField';
import { ipc } from '@/ui/foundation/ipc';
import { selectModelThinkingSupported, useSessionConfigStore } from '@/ui/foundation/stores/sessionConfigStore';
import {
  formatThinkingLevel,
  LOADING_OPTION,
  modelTrigger,
  searchModels,
  thinkingDisplayLabel,
  toModelOption,
  useBaseModelSelectorOptions,
  type ModelOption,
  type ModelSelectorProps,
} from './modelOptions';
import { ModelRow } from './ModelRow';
import { SelectorFrame, useDropdownOpenState } from './SelectorFrame';

function useModelSelectorOptions(props: ModelSelectorProps) {
  const { sessionId, value, modelTurnPair, models, onThinkingChange } = props;
  const { offered, isLoading, selectedId } = useBaseModelSelectorOptions(props);
  const isSupported = useSessionConfigStore((state) => selectModelThinkingSupported(state, sessionId));
  // The session may have thinking levels that the agent hasn't reported yet, for example after a reload.
  const agentHasThinking = useSessionConfigStore((state) => state.modelThinkingSupported);
  const isSessionCatalog = sessionId !== undefined && !models;

  const find = (id: string) => offered.find(({ modelId }) => modelId === id);
  const selected = find(selectedId);
  const level = modelTurnPair?.thinkingLevel;
  const thinkingText = selected && (level ? formatThinkingLevel(level) : thinkingDisplayLabel(selected, isSupported));
  const shown = thinkingText ? `${selected.name} · ${thinkingText}` : (selected ?? find(value))?.name;

  return {
    selectedId,
    trigger: modelTrigger(props, isLoading, shown),
    canReadThinking: isSessionCatalog && (isSupported || agentHasThinking),
    search: (query: string): ModelOption[] =>
      isLoading
        ? [LOADING_OPTION]
        : searchModels(offered, query).map((model) =>
            toModelOption(model, isSessionCatalog && onThinkingChange !== undefined, isSupported),
          ),
  };
}

export function ThinkingModelSelector(props: ModelSelectorProps) {
  const { sessionId, modelTurnPair, onChange, onThinkingChange } = props;
  const { selectedId, trigger, canReadThinking, search } = useModelSelectorOptions(props);
  const { isOpen, setOpen } = useDropdownOpenState(props.open, props.onOpenChange, props.disabled);

  useEffect(() => {
    // The reply arrives as an event, which updates the rows. If there is none, the rows keep the levels known so far.
    if (isOpen && canReadThinking && sessionId) ipc.readModelThinking(sessionId).catch(() => {});
  }, [isOpen, canReadThinking, sessionId]);

  function changeLevel({ id, thinkingFlyout }: ModelOption, level: string) {
    const current = thinkingFlyout?.currentValue;
    // The chosen and the current level differ while a change is being applied, and after a change that failed.
    const wanted = (modelTurnPair?.modelId === id && modelTurnPair.thinkingLevel) || current;
    if (level !== wanted || level !== current) onThinkingChange?.(id, level);
  }

  return (
    <SelectorFrame
      {...trigger}
      isOpen={isOpen}
      setOpen={setOpen}
      isSearched
      menuClassName="flex w-75 flex-col overflow-y-hidden p-0"
    >
      <ModelSelectorContent
        search={search}
        selectedId={selectedId}
        onModel={({ id }) => id !== selectedId && onChange?.(id)}
        onLevel={changeLevel}
        onDone={() => setOpen(false)}
      />
    </SelectorFrame>
  );
}

const findEnabledById = (options: readonly ModelOption[], id: string | undefined) =>
  options.find((option) => !option.disabled && option.id === id);

const resolveActiveOption = (options: readonly ModelOption[], id: string | undefined) =>
  findEnabledById(options, id) ?? options.find(({ disabled }) => !disabled);

/**
 * Returns the row that the keys in the search field act on. Initially this is the row of the chosen model, and after
 * each change of the search text, the best match. The user can then reach other rows with the pointer or the arrow
 * keys.
 */
function useActiveModelOption(options: readonly ModelOption[], selectedId: string) {
  const [reached, setReached] = useState<{ id?: string }>();
  return {
    active: resolveActiveOption(options, reached ? reached.id : selectedId),
    activate: (id: string | undefined) => setReached((before) => (before && before.id === id ? before : { id })),
  };
}

const modelOptionId = (selectorId: string, index: number): string => `${selectorId}-model-${index}`;

interface ModelSelectorContentProps {
  search(query: string): ModelOption[];
  selectedId: string;
  onModel(option: ModelOption): void;
  onLevel(option: ModelOption, level: string): void;
  onDone(): void;
}

function ModelSelectorContent({ search, selectedId, onModel, onLevel, onDone }: ModelSelectorContentProps) {
  const selectorId = useId();
  const field = useRef<HTMLInputElement>(null);
  const [query, setQuery] = useState('');
  /** Each request is a new object, which moves the focus into the flyout. */
  const [flyoutRequest, setFlyoutRequest] = useState<{ id: string }>();
  const options = search(query);
  const { active, activate } = useActiveModelOption(options, selectedId);
  const activeRowId = active && modelOptionId(selectorId, options.indexOf(active));

  useEffect(() => {
    // The menu only has its final height after one frame. A row under the pointer must not move.
    const frame = requestAnimationFrame(() => {
      const row = activeRowId ? document.getElementById(activeRowId) : null;
      if (row && !row.matches(':hover')) row.scrollIntoView({ block: 'nearest' });
    });
    return () => cancelAnimationFrame(frame);
  }, [activeRowId, query]);

  function searchFor(next: string) {
    setQuery(next);
    activate(undefined);
  }

  function choose(option: ModelOption) {
    onModel(option);
    onDone();
  }

  function edit(option: ModelOption) {
    if (!option.thinkingFlyout) return;
    onModel(option);
    activate(option.id);
    setFlyoutRequest({ id: option.id });
  }

  function handleFieldKey(event: KeyboardEvent<HTMLInputElement>) {
    const { selectionStart, value } = event.currentTarget;
    if (!active || !activeRowId) return;
    if (event.key === 'ArrowDown') document.getElementById(activeRowId)?.focus();
    else if (event.key === 'ArrowRight' && selectionStart === value.length) edit(active);
    else if (event.key === 'Enter') choose(active);
    else return;
    event.preventDefault();
  }

  /** The search field is above the first row. */
  function step(from: number, by: 1 | -1) {
    const to = from + by;
    (to < 0 ? field.current : document.getElementById(modelOptionId(selectorId, to)))?.focus();
  }

  return (
    <>
      <MenuSearchField
        ref={field}
        aria-label="Search models"
        aria-activedescendant={activeRowId}
        placeholder="Search models…"
        value={query}
        onKeyDown={(event) => {
          // The menu would use letters for its own search. It still has to handle Tab, to keep the focus in the menu.
          if (event.key !== 'Tab') event.stopPropagation();
          if (!event.nativeEvent.isComposing) handleFieldKey(event);
        }}
        onQuery={searchFor}
      >
        {query !== '' && (
          <button
            type="button"
            tabIndex={-1}
            aria-label="Clear model search"
            onMouseDown={(event) => event.preventDefault()}
            onClick={() => {
              searchFor('');
              field.current?.focus();
            }}
            className="-mr-0.5 grid size-6 place-items-center rounded-sm text-muted-foreground hover:bg-hover hover:text-foreground"
          >
            <X className="size-3.5" />
          </button>
        )}
      </MenuSearchField>
      <div role="menu" className="min-h-0 scroll-py-1 overflow-y-auto p-1">
        {options.map((option, index) => (
          <ModelRow
            key={option.id}
            id={modelOptionId(selectorId, index)}
            option={option}
            isSelected={option.id === selectedId}
            isActive={option === active}
            flyoutRequest={flyoutRequest?.id === option.id ? flyoutRequest : undefined}
            onFocus={() => activate(option.id)}
            onHover={(row) => {
              // The pointer must not take the focus from the search field or from an open flyout.
              if (document.activeElement === field.current) activate(option.id);
              else if (!flyoutRequest) row.focus({ preventScroll: true });
            }}
            onStep={(by) => step(index, by)}
            onChoose={() => choose(option)}
            onEdit={() => edit(option)}
            onLevel={(level) => onLevel(option, level)}
            onFlyoutClose={() => setFlyoutRequest((open) => (open?.id === option.id ? undefined : open))}
          />
        ))}
        {options.length === 0 && <p className="px-2 py-1 text-muted-foreground">No models found.</p>}
      </div>
    </>
  );
}
