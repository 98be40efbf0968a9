// A link to a file that opens in this window. It has no address, since the window's browser would show its own form of
// that while the pointer is on the link.
import type { ComponentProps } from 'react';

interface LocalLinkProps extends ComponentProps<'a'> {
  onOpen(): void;
}

export function LocalLink({ onOpen, ...attributes }: LocalLinkProps) {
  return (
    <a
      {...attributes}
      role="link"
      tabIndex={0}
      onClick={onOpen}
      onKeyDown={({ key }) => {
        if (key === 'Enter') onOpen();
      }}
    />
  );
}
