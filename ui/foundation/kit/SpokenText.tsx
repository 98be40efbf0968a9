// Text that only screen readers get. It is generated content, which a copy leaves out and Ctrl+F does not find.

interface SpokenTextProps {
  /** A heading lets the reader jump from one to the next. */
  as?: 'div' | 'h2';
  children: string;
}

/** Goes into a positioned element. Without one, it would lengthen the page that scrolls around it. */
export const SpokenText = ({ as: Element = 'div', children }: SpokenTextProps) => (
  <Element data-text={children} className="sr-only select-none before:content-[attr(data-text)]" />
);
