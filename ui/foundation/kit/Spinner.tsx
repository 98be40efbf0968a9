// A rotating ring that shows that something is in progress.
import { cn } from './cn';

const SIZES = { sm: 'size-3', md: 'size-4', lg: 'size-6' } as const;

interface SpinnerProps {
  size?: keyof typeof SIZES;
  className?: string;
}

export const Spinner = ({ size = 'md', className }: SpinnerProps) => (
  <svg
    aria-hidden
    viewBox="0 0 24 24"
    fill="none"
    stroke="currentColor"
    strokeWidth={2}
    strokeLinecap="round"
    className={cn('shrink-0 animate-spin motion-reduce:animate-none', SIZES[size], className)}
  >
    <path d="M23 12A11 11 0 1 1 15.4 1.54" />
  </svg>
);
