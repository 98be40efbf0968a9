// A link in a Markdown file. A link to another file opens that file, with a path relative to the Markdown file's
// folder.
import type { Element } from 'hast';
import { useContext, type ComponentProps, type MouseEvent } from 'react';
import { InsideLinkContext } from '@/ui/components/markdown/FileMentionLink';
import { LINKED_PLACE_ATTR } from '@/ui/components/markdown/headingLinks';
import { MarkdownLink } from '@/ui/components/markdown/MarkdownLink';
import { useOpenFile } from '@/ui/components/workspace/openFile';
import { isFileLink, resolveMarkdownLink } from './fileLinks';
import { PreviewedFileContext } from './previewedFile';
import { ITEM_LABEL_URL } from './PreviewListItem';

export function PreviewLink(props: ComponentProps<'a'> & { node?: Element }) {
  const { node: _node, href, children, ...attributes } = props;
  const { cwd, filePath } = useContext(PreviewedFileContext);
  const openFile = useOpenFile(cwd ?? undefined);
  // The label must not determine the direction of the text after it.
  if (href === ITEM_LABEL_URL) return <span dir="auto">{children}</span>;
  // In a converted document, a link without text marks a place to which other links lead.
  if (href?.startsWith('#') && !children) return <span {...{ [LINKED_PLACE_ATTR]: href }} />;
  if (!href || !isFileLink(href)) return <MarkdownLink {...props} />;
  const path = resolveMarkdownLink(href, filePath, cwd);
  const open = (event: MouseEvent) => {
    event.preventDefault();
    if (path) openFile(path);
  };
  return (
    <a title={path} {...attributes} href={path} onClick={open} data-inert={path ? undefined : ''}>
      <InsideLinkContext value>{children}</InsideLinkContext>
    </a>
  );
}
