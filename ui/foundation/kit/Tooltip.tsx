// A short explanation of a control, shown while the pointer or the focus is on it.
import { Slot, Tooltip as Primitive } from 'radix-ui';
import { isValidElement, useState, type ComponentProps, type ReactNode } from 'react';
import { cn } from './cn';

type Side = ComponentProps<typeof Primitive.Content>['side'];

export const TooltipProvider = ({ delayDuration = 300, ...props }: ComponentProps<typeof Primitive.Provider>) => (
  <Primitive.Provider data-slot="tooltip-provider" delayDuration={delayDuration} {...props} />
);

/** The small arrow that points to the trigger. If the tooltip has to change sides, the arrow moves with it. */
export const TooltipTail = () => (
  <Primitive.Arrow asChild width={8} height={8}>
    <span
      aria-hidden
      data-slot="tooltip-tail"
      className="size-2 -translate-y-1/2 rotate-45 border-r border-b border-border-emphasis bg-raised"
    />
  </Primitive.Arrow>
);

interface TooltipContentProps extends ComponentProps<typeof Primitive.Content> {
  arrow?: boolean;
}

export const TooltipContent = ({ className, children, side = 'top', arrow = false, ...props }: TooltipContentProps) => (
  <Primitive.Portal>
    <Primitive.Content
      data-slot="tooltip-content"
      side={side}
      // The primitive adds the arrow's own 8 px.
      sideOffset={arrow ? 2 : 4}
      collisionPadding={8}
      className={cn(
        'app-no-drag z-60 max-w-70 rounded-md border border-border-emphasis bg-raised px-2 py-1 text-left',
        'text-xs text-pretty wrap-anywhere text-foreground shadow-lg',
        'animate-fade-in data-[state=closed]:animate-fade-out',
        className,
      )}
      {...props}
    >
      {children}
      {arrow && <TooltipTail />}
    </Primitive.Content>
  </Primitive.Portal>
);

const dialogAround = (target: EventTarget | null): Element | null =>
  target instanceof Element ? target.closest('[role="dialog"]') : null;

interface DescribedTriggerProps extends ComponentProps<typeof Slot.Root> {
  description: ReactNode;
  children: ReactNode;
}

/**
 * A tooltip that only repeats the trigger's name isn't set as its description, because screen readers would read the
 * name twice.
 */
function DescribedTrigger({ description, 'aria-describedby': id, ...props }: DescribedTriggerProps) {
  const { children } = props;
  const isName = isValidElement<{ 'aria-label'?: string }>(children) && children.props['aria-label'] === description;
  return <Slot.Root aria-describedby={isName ? undefined : id} {...props} />;
}

interface TooltipProps extends Omit<ComponentProps<typeof Primitive.Root>, 'children'> {
  /** If this is empty, the child is rendered without a tooltip. */
  content?: ReactNode;
  children: ReactNode;
  side?: Side;
  arrow?: boolean;
  contentClassName?: string;
  contentAriaLabel?: string;
}

export function Tooltip({
  content,
  children,
  side,
  arrow,
  contentClassName,
  contentAriaLabel,
  open,
  onOpenChange,
  ...props
}: TooltipProps) {
  // While `open` is given, it overrides pointer and focus. The primitive has to be controlled either always or never.
  const [isWanted, setWanted] = useState(false);
  if (open !== undefined && isWanted) setWanted(false);
  function handleOpenChange(wanted: boolean) {
    setWanted(wanted);
    onOpenChange?.(wanted);
  }

  if (content === undefined || content === null || content === '' || content === false) return children;
  return (
    <TooltipProvider>
      <Primitive.Root
        data-slot="tooltip"
        open={open ?? isWanted}
        onOpenChange={handleOpenChange}
        // Otherwise it would stay when the pointer moves onto it, and catch a click on the text that it covers.
        disableHoverableContent
        {...props}
      >
        <Primitive.Trigger
          asChild
          onFocus={(event) => {
            const { relatedTarget, currentTarget } = event;
            // The focus also returns with the window, and moves when a dialog opens or closes. In both cases, the user
            // hasn't asked for an explanation.
            if (!relatedTarget || dialogAround(relatedTarget) !== dialogAround(currentTarget)) event.preventDefault();
          }}
        >
          <DescribedTrigger description={contentAriaLabel ?? content}>{children}</DescribedTrigger>
        </Primitive.Trigger>
        <TooltipContent side={side} arrow={arrow} className={contentClassName} aria-label={contentAriaLabel}>
          {content}
        </TooltipContent>
      </Primitive.Root>
    </TooltipProvider>
  );
}
