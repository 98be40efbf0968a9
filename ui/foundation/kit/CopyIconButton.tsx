// The copy button of code blocks, messages and file headers: its icon turns into a check mark for a moment.
import { Check, Copy } from 'lucide-react';
import type { MouseEvent } from 'react';
import { cn } from './cn';
import { useCopyFlash } from './useCopyFlash';

const ICON = 'col-start-1 row-start-1 size-3.5 transition-[opacity,scale] duration-150';
const HIDDEN = 'scale-50 opacity-0';

/** `hasCopied` keeps the copy icon still when it is shown for the first time. */
export function CopyCheckIconStack({ copied, hasCopied }: { copied: boolean; hasCopied: boolean }) {
  return (
    <span className="grid size-3.5" aria-hidden>
      <Copy className={cn(ICON, copied ? HIDDEN : hasCopied && 'animate-pop-in')} />
      <Check className={cn(ICON, copied ? 'animate-pop-in' : HIDDEN)} />
    </span>
  );
}

interface CopyIconButtonProps {
  /** Called at the click. */
  getText: () => string;
  label: string;
  testId?: string;
  className?: string;
}

export function CopyIconButton({ getText, label, testId, className }: CopyIconButtonProps) {
  const { copied, hasCopied, writeAndFlash } = useCopyFlash();
  const copy = (event: MouseEvent<HTMLButtonElement>) => {
    // A click by keyboard has no count; by pointer, no focus ring stays behind.
    if (event.detail > 0) event.currentTarget.blur();
    void writeAndFlash(getText());
  };
  return (
    <button
      type="button"
      aria-label={label}
      data-testid={testId}
      onClick={copy}
      className={cn(
        'grid size-7 place-items-center rounded-md text-muted-foreground',
        'transition-colors hover:bg-hover hover:text-foreground',
        className,
      )}
    >
      <CopyCheckIconStack copied={copied} hasCopied={hasCopied} />
    </button>
  );
}
