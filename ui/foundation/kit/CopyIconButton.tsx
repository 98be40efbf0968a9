// The copy button of code blocks, messages and file headers. Its icon briefly turns into a check mark.
import { Check, Copy } from 'lucide-react';
import type { MouseEvent } from 'react';
import { cn } from './cn';
import { useCopyFlash } from './useCopyFlash';

const ICON = 'col-start-1 row-start-1 size-3.5 transition-[opacity,scale] duration-150';
const HIDDEN = 'scale-50 opacity-0';

/** Until `hasCopied` is set, the copy icon appears without an animation. */
export function CopyCheckIconStack({ copied, hasCopied }: { copied: boolean; hasCopied: boolean }) {
  return (
    <span className="grid size-3.5" aria-hidden>
      <Copy className={cn(ICON, copied ? HIDDEN : hasCopied && 'animate-pop-in')} />
      <Check className={cn(ICON, copied ? 'animate-pop-in' : HIDDEN)} />
    </span>
  );
}

interface CopyIconButtonProps {
  /** Called on click. */
  getText: () => string;
  label: string;
  testId?: string;
  className?: string;
}

export function CopyIconButton({ getText, label, testId, className }: CopyIconButtonProps) {
  const { copied, hasCopied, writeAndFlash } = useCopyFlash();
  const copy = (event: MouseEvent<HTMLButtonElement>) => {
    // `detail` is 0 for the keyboard. After a pointer click, the button must not keep a focus ring.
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
