// The layout of the gallery.
import type { ReactNode } from 'react';

/**
 * Without min-w-0 the right column could not become narrower than its content, and long names
 * would widen it instead of being cut off.
 */
export const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="grid grid-cols-[144px_1fr] gap-6 border-t py-6">
    <h2 className="pt-1.5 font-medium">{title}</h2>
    <div className="flex min-w-0 flex-col gap-4">{children}</div>
  </section>
);

/**
 * Wraps when it is full; without a label the content starts at the left edge.
 */
export const Row = ({ children, label }: { children: ReactNode; label?: string }) => (
  <div className="flex min-h-8 min-w-0 flex-wrap items-center gap-3">
    {label && <span className="w-20 text-xs text-muted-foreground">{label}</span>}
    {children}
  </div>
);

/**
 * The grid is the row's only child and takes the remaining width. A fifth field starts a new line.
 */
export const Fields = ({ children, label }: { children: ReactNode; label: string }) => (
  <Row label={label}>
    <div className="grid flex-1 grid-cols-4 gap-3">{children}</div>
  </Row>
);
