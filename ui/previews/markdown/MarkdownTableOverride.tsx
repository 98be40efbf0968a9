// A table in a Markdown file, as a grid that can be sorted. A grid can only show plain text, so a table with pictures
// stays as it is.
import type { Element, ElementContent } from 'hast';
import { useMemo, type ComponentProps } from 'react';
import { textOf } from '@/ui/components/markdown/CodeBlock';
import { LINKED_PLACE_ATTR } from '@/ui/components/markdown/headingLinks';
import { MarkdownTable } from '@/ui/components/markdown/Markdown';
import { DataTable } from '../tables/DataTable';
import type { TableModel } from '../tables/tableModel';

const MAX_HEIGHT = 480;

const findAll = (nodes: readonly ElementContent[], tags: readonly string[]): Element[] =>
  nodes.flatMap((node) => {
    if (node.type !== 'element') return [];
    return tags.includes(node.tagName) ? [node] : findAll(node.children, tags);
  });

export function markdownTableToModel(table: Element): TableModel | undefined {
  if (findAll(table.children, ['img']).length > 0) return undefined;
  const [headers, ...rows] = findAll(table.children, ['tr']).map((row) =>
    findAll(row.children, ['th', 'td']).map((cell) => textOf(cell)),
  );
  return headers && { headers, rows };
}

export function MarkdownTableOverride({ node, ...attributes }: ComponentProps<'table'> & { node?: Element }) {
  const model = useMemo(() => node && markdownTableToModel(node), [node]);
  if (!node || !model || model.rows.length === 0) return <MarkdownTable {...attributes} />;
  const places = findAll(node.children, ['a']).filter(({ children }) => children.length === 0);
  return (
    <div className="markdown-grid">
      {/* The grid contains no elements, so links to one of its cells lead to its top. */}
      {places.map(({ properties }, index) => (
        <span key={index} {...{ [LINKED_PLACE_ATTR]: properties.href }} />
      ))}
      <DataTable model={model} maxHeight={MAX_HEIGHT} />
    </div>
  );
}
