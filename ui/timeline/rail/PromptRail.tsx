// The column of markers along the right edge of a conversation, one for each prompt. The markers show which prompts are
// in view. Pointing at one shows the prompt and its reply, and a click scrolls to it.
import {
  memo,
  useId,
  useLayoutEffect,
  useRef,
  useState,
  type FocusEvent,
  type KeyboardEvent,
  type MouseEvent,
  type PointerEvent,
  type SyntheticEvent,
} from 'react';
import { cn } from '@/ui/foundation/kit/cn';
import { usePromptsInView } from './promptsInView';
import type { PromptEntry } from './promptTitles';
import { railDashEvery, railFitsInScroller, railMarkerSpacing, railMarkerTops } from './railGeometry';

/** The space that the rail leaves free above and below it. */
const RAIL_TOP_PX = 56;
const RAIL_BOTTOM_PX = 12;
/** The minimum distance from the preview's middle to either end of the rail. */
const PREVIEW_INSET_PX = 40;

interface PromptRailProps {
  prompts: readonly PromptEntry[];
  scroller: HTMLElement | null;
  /** Returns the beginning of the reply. Called only when the user points at the prompt's mark. */
  detailOf(promptId: string): string | undefined;
  /** If the user jumped by keyboard, the focus moves to the prompt as well. */
  onJump(promptId: string, isByKeyboard: boolean): void;
}

/** The rail's height, or 0 if there is no room for it. */
function useTrack(scroller: HTMLElement | null): number {
  const [track, setTrack] = useState(0);
  useLayoutEffect(() => {
    if (!scroller) return undefined;
    const measure = () => {
      const height = scroller.clientHeight - RAIL_TOP_PX - RAIL_BOTTOM_PX;
      setTrack(railFitsInScroller(scroller.clientWidth) ? Math.max(0, height) : 0);
    };
    const resizes = new ResizeObserver(measure);
    resizes.observe(scroller);
    return () => resizes.disconnect();
  }, [scroller]);
  return track;
}

export const PromptRail = memo(function PromptRail({ prompts, scroller, detailOf, onJump }: PromptRailProps) {
  const track = useTrack(scroller);
  const inView = usePromptsInView();
  const [activeIndex, setActive] = useState(0);
  const [hoveredIndex, setHovered] = useState<number>();
  const list = useRef<HTMLOListElement>(null);
  const previewId = useId();
  if (track === 0 || prompts.length < 2) return null;

  const last = prompts.length - 1;
  const active = Math.min(activeIndex, last);
  const hovered = hoveredIndex !== undefined && hoveredIndex <= last ? hoveredIndex : undefined;
  const gap = railMarkerSpacing(prompts.length, track);
  const tops = railMarkerTops(prompts.length, track);
  const dashEvery = railDashEvery(gap);

  const indexOf = ({ target }: SyntheticEvent): number =>
    [...list.current!.children].indexOf((target as Element).closest('li')!);

  /**
   * Uses the pointer's position, because the browser rounds: if markers are less than two pixels high, the event's
   * target may be a neighbour.
   */
  function pointAt({ clientY }: PointerEvent): void {
    const { top, height } = list.current!.getBoundingClientRect();
    const index = Math.floor(((clientY - top) / height) * prompts.length);
    setHovered(Math.max(0, Math.min(last, index)));
  }

  function handleFocus(event: FocusEvent): void {
    const index = indexOf(event);
    setActive(index);
    setHovered(index);
  }

  function handleClick(event: MouseEvent): void {
    // A key press also causes a click, but one without a position.
    const isByKeyboard = event.detail === 0;
    const index = isByKeyboard ? indexOf(event) : hovered;
    if (index === undefined) return;
    setActive(index);
    onJump(prompts[index]!.id, isByKeyboard);
  }

  function handleKey(event: KeyboardEvent): void {
    const next = { ArrowUp: Math.max(0, active - 1), ArrowDown: Math.min(last, active + 1), Home: 0, End: last }[
      event.key
    ];
    if (next === undefined && event.key !== 'Escape') return;
    event.preventDefault();
    if (next === undefined) setHovered(undefined);
    else list.current?.querySelectorAll('button')[next]?.focus();
  }

  return (
    // The offset leaves room for the scroll bar.
    <nav
      aria-label="Prompts"
      className="pointer-events-none absolute right-2.5 w-6 animate-fade-in"
      style={{ top: RAIL_TOP_PX, height: track }}
    >
      <ol
        ref={list}
        // Without containment, a thousand markers add 3 ms to each key press in the composer.
        className="pointer-events-auto absolute inset-x-0 contain-content [overflow-clip-margin:1px]"
        style={{ top: tops[0]! - gap / 2 }}
        onPointerMove={pointAt}
        onPointerDown={pointAt}
        onPointerLeave={() => setHovered(undefined)}
        // Keeps the focus where the user is typing.
        onMouseDown={(event) => event.preventDefault()}
        onClick={handleClick}
        onFocus={handleFocus}
        onBlur={() => setHovered(undefined)}
        onKeyDown={handleKey}
      >
        {prompts.map(({ id, title }, index) => (
          <Marker
            key={id}
            label={`Prompt ${index + 1} of ${prompts.length}: ${title}`}
            gap={gap}
            isInView={inView.has(id)}
            isActive={index === active}
            hasDash={index % dashEvery === 0}
            distance={hovered === undefined ? FAR : Math.min(FAR, Math.ceil(Math.abs(index - hovered) / dashEvery))}
            previewId={index === hovered ? previewId : undefined}
          />
        ))}
      </ol>
      {hovered !== undefined && (
        <Preview
          id={previewId}
          title={prompts[hovered]!.title}
          detail={detailOf(prompts[hovered]!.id)}
          top={Math.max(PREVIEW_INSET_PX, Math.min(tops[hovered]!, track - PREVIEW_INSET_PX))}
        />
      )}
    </nav>
  );
});

/** From this distance on, counted in dashes, a dash no longer reacts to the pointer. */
const FAR = 3;
/** A dash's length, by its distance from the pointer. */
const LENGTHS = ['w-5', 'w-4', 'w-3', 'w-2'];

interface MarkerProps {
  label: string;
  /** The marker's height. There is no space between markers. */
  gap: number;
  isInView: boolean;
  isActive: boolean;
  /** A marker without a dash is only visible while its prompt is in view or the pointer is on it. */
  hasDash: boolean;
  distance: number;
  previewId: string | undefined;
}

const Marker = memo(function Marker(props: MarkerProps) {
  const { label, gap, isInView, isActive, hasDash, distance, previewId } = props;
  const isLit = isInView || distance === 0;
  return (
    <li style={{ height: gap }}>
      <button
        type="button"
        aria-label={label}
        aria-describedby={previewId}
        tabIndex={isActive ? 0 : -1}
        className="group/marker flex size-full items-center justify-end outline-none"
      >
        <span
          className={cn(
            'h-0.5 shrink-0 rounded-full transition-[width,background-color]',
            'group-focus-visible/marker:bg-accent',
            isLit ? 'bg-foreground' : hasDash && 'bg-faint',
            isInView && distance === FAR ? 'w-3' : LENGTHS[distance],
          )}
        />
      </button>
    </li>
  );
});

interface PreviewProps {
  id: string;
  title: string;
  detail: string | undefined;
  top: number;
}

const Preview = ({ id, title, detail, top }: PreviewProps) => (
  <div
    id={id}
    role="tooltip"
    className="absolute right-full mr-3 w-80 -translate-y-1/2 animate-fade-in rounded-lg border bg-raised px-3 py-2 text-sm shadow-lg"
    style={{ top }}
  >
    <div className="truncate font-medium">{title}</div>
    {detail && <div className="line-clamp-3 wrap-anywhere text-muted-foreground">{detail}</div>}
  </div>
);
