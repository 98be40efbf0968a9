// The layout shared by a task's details and its form: a header, a scrolling body and a footer.
import type { ReactNode } from 'react';

export const PanelHeader = ({ children }: { children: ReactNode }) => (
  <header className="flex shrink-0 items-start gap-3 px-4 pt-5 pb-4 sm:pr-14 sm:pl-6">{children}</header>
);

export const PanelBody = ({ children }: { children: ReactNode }) => (
  <div className="@container flex min-h-0 flex-1 flex-col gap-4 overflow-y-auto pr-1.5 pb-5 pl-4 [scrollbar-gutter:stable] sm:pr-3.5 sm:pl-6">
    {children}
  </div>
);

export const PanelFooter = ({ children }: { children: ReactNode }) => (
  <footer className="flex shrink-0 flex-wrap items-center gap-2 border-t px-4 py-3 sm:px-6">{children}</footer>
);
