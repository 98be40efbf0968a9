// An image in a Markdown file. If it is a file itself, its path is relative to the Markdown file's folder.
import type { Element } from 'hast';
import { useContext, useState, type ComponentProps } from 'react';
import { WebImage } from '@/ui/components/markdown/WebImage';
import { useReadImage } from '@/ui/components/workspace/fileQueries';
import { isFileLink, resolveMarkdownLink } from './fileLinks';
import { PreviewedFileContext } from './previewedFile';

type ImageProps = ComponentProps<'img'> & { node?: Element };

const Unavailable = ({ alt }: Pick<ImageProps, 'alt'>) => (
  <em className="text-muted-foreground">{alt ? `image unavailable: ${alt}` : 'image unavailable'}</em>
);

/** An image whose data is known. It may have a format that the browser can't show. */
function Picture({ src, ...attributes }: ComponentProps<'img'>) {
  const [broken, setBroken] = useState<string>();
  if (src === broken) return <Unavailable alt={attributes.alt} />;
  return <img {...attributes} src={src} onError={() => setBroken(src)} />;
}

function ServedImage({ path, ...attributes }: ComponentProps<'img'> & { path: string }) {
  const { cwd, inactive } = useContext(PreviewedFileContext);
  const { dataUrl, loading } = useReadImage(cwd, path, !inactive);
  if (loading) return null;
  return dataUrl ? <Picture {...attributes} src={dataUrl} /> : <Unavailable alt={attributes.alt} />;
}

export function MarkdownImage(props: ImageProps) {
  const { node: _node, src, ...attributes } = props;
  const { cwd, filePath, pictures } = useContext(PreviewedFileContext);
  if (src?.startsWith('data:')) return <Picture {...attributes} src={pictures?.get(src) ?? src} />;
  if (!src || !isFileLink(src)) return <WebImage {...props} />;
  const path = resolveMarkdownLink(src, filePath, cwd);
  return path ? <ServedImage {...attributes} path={path} /> : <Unavailable alt={attributes.alt} />;
}
