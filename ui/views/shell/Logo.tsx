import { cn } from '@/ui/foundation/kit/cn';

export const Logo = ({ className }: { className: string }) => (
  <svg role="img" aria-label="Vexel" viewBox="0 0 20 20" className={cn('fill-foreground', className)}>
    <path d="M2 3h5l3.2 8.4L13.4 3H18l-6 14H8.4z" />
  </svg>
);
