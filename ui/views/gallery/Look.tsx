// Samples of the theme's colours and type.
import { Section } from './layout';

/**
 * Names of CSS custom properties without their leading dashes. The key "Surfaces" is more than a
 * heading, since Look compares it.
 */
const COLOURS = {
  Surfaces: ['background', 'sidebar', 'surface', 'raised', 'knob', 'bubble', 'code', 'hover', 'selected'],
  Text: ['foreground', 'muted-foreground', 'faint', 'accent', 'success', 'attention', 'destructive'],
  Code: ['code-keyword', 'code-string', 'code-name', 'code-number', 'code-comment'],
};

/**
 * Draws a square in each colour and writes the name in that colour too, except for surfaces and
 * "faint", whose names keep the inherited colour. So "accent" colours both, and "hover" only its
 * square. A name that the theme does not define leaves an empty, bordered square.
 */
export function Look() {
  // The sizes in the samples are plain text, so they must be changed by hand with the theme.
  return (
    <Section title="Colours and type">
      {Object.entries(COLOURS).map(([group, names]) => (
        <div key={group} className="grid grid-cols-4 gap-2">
          {names.map((name) => (
            <div key={name} className="flex items-center gap-2 text-xs">
              <span className="size-5 rounded-md border" style={{ background: `var(--${name})` }} />
              <span
                className="truncate"
                style={group === 'Surfaces' || name === 'faint' ? undefined : { color: `var(--${name})` }}
              >
                {name}
              </span>
            </div>
          ))}
        </div>
      ))}
      <p className="text-xl font-semibold">Heading, 20</p>
      <p className="text-lg font-semibold">Heading, 16</p>
      <p className="text-base">Text to read, 14: the reader splits on line feeds and throws the rest away.</p>
      <p>Controls and lists, 13</p>
      <p className="text-xs text-muted-foreground">Marks beside them, 12</p>
      <code className="font-mono text-xs">const rest = buffer.slice(start);</code>
    </Section>
  );
}
