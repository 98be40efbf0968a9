// A link to a file that opens in this window. It has no href, because the window's browser would show that as a web
// address while the pointer is over the link.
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
