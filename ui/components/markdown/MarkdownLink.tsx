// A link in Markdown. It never navigates the page: a file opens beside the conversation, and an address opens with the
// operating system.
import type { Element } from 'hast';
import type { ComponentProps, MouseEvent } from 'react';
import { COPY_ROOT_ATTR } from '@/shared/constants/app';
import { isSafeExternalUrl } from '@/shared/utils/externalUrl';
import { ipc } from '@/ui/foundation/ipc';
import { FileMentionLink, InsideLinkContext } from './FileMentionLink';
import { decodeHref, parseMentionAsFileRef } from './fileReferences';
import { findPlace } from './headingLinks';

/** Scrolls to the place to which the link leads. Footnotes have ids, so the browser finds those itself. */
function goToPlace(event: MouseEvent<HTMLAnchorElement>): void {
  const text = event.currentTarget.closest(`[${COPY_ROOT_ATTR}]`);
  const place = text && findPlace(text, event.currentTarget.getAttribute('href') ?? '');
  if (!place) return;
  event.preventDefault();
  place.scrollIntoView();
}

export function MarkdownLink({ node: _node, href, children, ...attributes }: ComponentProps<'a'> & { node?: Element }) {
  const isPart = href?.startsWith('#') === true;
  const isExternal = href !== undefined && isSafeExternalUrl(href);
  const file = href && !isPart && !isExternal ? parseMentionAsFileRef(decodeHref(href)) : undefined;
  if (file) {
    return (
      <FileMentionLink {...file} className="markdown-file-link">
        {children}
      </FileMentionLink>
    );
  }
  const open = (event: MouseEvent) => {
    event.preventDefault();
    // If nothing can open the address, the operating system tells the user.
    if (isExternal) ipc.openUrl(href).catch(() => undefined);
  };
  return (
    <a
      {...attributes}
      href={href}
      onClick={isPart ? goToPlace : open}
      data-inert={isPart || isExternal ? undefined : ''}
    >
      <InsideLinkContext value>{children}</InsideLinkContext>
    </a>
  );
}
