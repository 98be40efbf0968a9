// An image in a message. Loading an image from the web sends its address to the server, and the address may contain
// private data, so the image is only loaded after a click. An image file is shown as its description and path.
import type { Element } from 'hast';
import { ImageIcon } from 'lucide-react';
import { useState, type ComponentProps, type MouseEvent } from 'react';
import { FileMentionLink } from './FileMentionLink';
import { decodeHref } from './fileReferences';

/** The host that would receive the request for the address. Undefined if that is the application itself. */
function webHost(src: string): string | undefined {
  if (!URL.canParse(src, document.baseURI)) return undefined;
  const { host, origin } = new URL(src, document.baseURI);
  return host === '' || origin === location.origin ? undefined : host;
}

function FileImage({ src, alt }: { src: string; alt?: string }) {
  const path = decodeHref(src.replace(/^file:\/\//i, ''));
  return (
    <span className="markdown-file-image">
      <ImageIcon aria-hidden size={14} />
      {alt && `${alt} · `}
      <FileMentionLink path={path}>{path}</FileMentionLink>
    </span>
  );
}

export function WebImage({ node: _node, src, alt, ...attributes }: ComponentProps<'img'> & { node?: Element }) {
  const [allowed, setAllowed] = useState<string>();
  const [failed, setFailed] = useState<string>();
  const host = src ? webHost(src) : undefined;
  if (!src) return <img {...attributes} alt={alt} />;
  if (host === undefined) return <FileImage src={src} alt={alt} />;
  // After an error the button returns, because a broken image without a description would be invisible.
  if (src === allowed && src !== failed)
    return <img {...attributes} src={src} alt={alt} onError={() => setFailed(src)} />;
  const load = (event: MouseEvent) => {
    // The image may be in a link, which this click must not open.
    event.preventDefault();
    event.stopPropagation();
    setAllowed(src);
    setFailed(undefined);
  };
  return (
    <button type="button" className="markdown-web-image" onClick={load}>
      <ImageIcon aria-hidden size={14} />
      {alt}
      <span>
        {alt && ' · '}
        {src === failed ? 'Could not load' : 'Load'} image from {host}
      </span>
    </button>
  );
}
