// The chevron at the right end of a collapsible card. It points down while the card is open.
import { ChevronDown } from 'lucide-react';
import { cn } from '@/ui/foundation/kit/cn';

export const FoldChevron = ({ open }: { open: boolean }) => (
  <ChevronDown
    aria-hidden
    className={cn('ml-auto text-muted-foreground transition-transform duration-150', !open && '-rotate-90')}
  />
);
