// The frame of a toast with more than a line of text, for use with `toast.custom`.
import { X } from 'lucide-react';
import type { ReactElement, ReactNode } from 'react';
import { cn } from './cn';
import { SettlingButtons } from './SettlingButtons';

const VARIANT_STYLES = {
  popover: { card: 'bg-raised', close: 'text-muted-foreground' },
  success: {
    card: 'border-success/30 bg-[color-mix(in_srgb,var(--success)_8%,var(--raised))]',
    close: 'text-success/70',
  },
};

interface ToastCardProps {
  variant?: keyof typeof VARIANT_STYLES;
  children: ReactNode;
  onClose?: () => void;
}

export function ToastCard({ variant = 'popover', children, onClose }: ToastCardProps) {
  const { card, close } = VARIANT_STYLES[variant];
  return (
    // A toast may appear just as the user clicks what is below it, and its button may restart the application.
    <SettlingButtons
      className={cn('relative flex w-(--width) flex-col gap-2 rounded-(--border-radius) border p-3 shadow-lg', card)}
    >
      {children}
      {onClose && (
        <button
          type="button"
          aria-label="Close"
          onClick={onClose}
          className={cn(
            'absolute top-2.5 right-2.5 grid size-6 place-items-center rounded-md transition-colors hover:bg-hover hover:text-foreground',
            close,
          )}
        >
          <X />
        </button>
      )}
    </SettlingButtons>
  );
}

interface ToastCardBodyProps {
  icon?: ReactElement;
  title: string;
  subtitle?: ReactNode;
}

/** Leaves room for the close button. */
export const ToastCardBody = ({ icon, title, subtitle }: ToastCardBodyProps) => (
  <div className="flex gap-2 pr-8 text-sm [&>.lucide]:mt-0.5">
    {icon}
    <div className="flex min-w-0 flex-col">
      <span className="font-semibold">{title}</span>
      {subtitle && <div className="text-xs text-muted-foreground">{subtitle}</div>}
    </div>
  </div>
);
