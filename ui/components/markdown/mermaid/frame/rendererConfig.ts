// The settings of the diagram renderer: those that no diagram may change, and the colours for one request.
import type { InitializeConfig } from 'mermaid';
import { MAX_MERMAID_SOURCE_CHARS } from '../limits';
import type { MermaidTheme, MermaidThemeTokens } from '../protocol';

/** Labels are always SVG text, so the renderer produces no HTML that would need a sanitiser. */
export const FIXED_CONFIG: InitializeConfig = {
  startOnLoad: false,
  maxTextSize: MAX_MERMAID_SOURCE_CHARS,
  securityLevel: 'strict',
  suppressErrorRendering: true,
  // Plain colours instead of variables, so that a copy looks the same in other programs.
  output: { cssVariables: false },
  secure: [
    'secure',
    'securityLevel',
    'startOnLoad',
    'maxTextSize',
    'maxEdges',
    'suppressErrorRendering',
    'theme',
    'themeCSS',
    'themeVariables',
    'fontFamily',
    'darkMode',
    'htmlLabels',
  ],
};

/** A diagram has its natural size, and the page scales it down. */
const SIZING_CONFIG = { useMaxWidth: false };

/** The dates on the axis need more width than a reply has, so the text is large enough to be read when scaled down. */
const GANTT_CONFIG = {
  ...SIZING_CONFIG,
  useWidth: 1100,
  fontSize: 17,
  sectionFontSize: 17,
  barHeight: 32,
  barGap: 8,
  leftPadding: 160,
  rightPadding: 40,
};

const SIZED_KINDS = ['flowchart', 'sequence', 'class', 'state', 'er', 'pie', 'mindmap', 'timeline', 'gitGraph', 'c4'];

/** The renderer would derive these from the colour of a node, and all of them would look alike if that is white. */
function paletteVariables(palette: readonly string[], tokens: MermaidThemeTokens): Record<string, string | undefined> {
  if (palette.length === 0) return {};
  const tint = (colour: string | undefined, percent: number) =>
    `color-mix(in srgb, ${colour} ${percent}%, ${tokens.card})`;
  const variables: Record<string, string | undefined> = {
    activeTaskBkgColor: tint(palette[0], 30),
    activeTaskBorderColor: palette[0],
    critBkgColor: tint(palette.at(-1), 30),
    critBorderColor: palette.at(-1),
  };
  for (let index = 0; index < 12; index += 1) {
    const colour = palette[index % palette.length];
    const isFirstRound = index < palette.length;
    variables[`pie${index + 1}`] = tint(colour, isFirstRound ? 45 : 22);
    variables[`cScale${index}`] = tint(colour, isFirstRound ? 30 : 15);
    variables[`cScaleLabel${index}`] = tokens.foreground;
    variables[`fillType${index}`] = tint(colour, 20);
    variables[`git${index}`] = colour;
    variables[`gitBranchLabel${index}`] = tokens.card;
  }
  return variables;
}

/** Only the page has this font. The frame measures labels in a wider one, so they always fit. */
const FONT_FAMILY = "'Geist Variable', system-ui, sans-serif";

const C4_SHAPES = ['Person', 'System', 'Container', 'Component'].flatMap((shape) => [shape, `External${shape}`]);

const c4Variables = ({ card, nodeBorder, foreground }: MermaidThemeTokens): Record<string, string> => ({
  ...Object.fromEntries(
    C4_SHAPES.flatMap((shape) => [
      [`c4${shape}BgColor`, card],
      [`c4${shape}BorderColor`, nodeBorder],
    ]),
  ),
  c4ElementTextColor: foreground,
  c4ElementAltTextColor: foreground,
});

export function themeConfig(
  theme: MermaidTheme,
  tokens: MermaidThemeTokens,
  palette: readonly string[],
): InitializeConfig {
  const { card, foreground, background, border, muted, nodeBorder, line } = tokens;
  return {
    theme: 'base',
    darkMode: theme === 'dark',
    ...Object.fromEntries(SIZED_KINDS.map((kind) => [kind, SIZING_CONFIG])),
    gantt: GANTT_CONFIG,
    journey: { ...SIZING_CONFIG, actorColours: [...palette] },
    fontFamily: FONT_FAMILY,
    themeVariables: {
      fontFamily: FONT_FAMILY,
      fontSize: '14px',
      // The page shows a pie at about 70% of its size, so these become 14 and 13 px.
      pieTitleTextSize: '20px',
      pieSectionTextSize: '18px',
      pieLegendTextSize: '18px',
      primaryColor: card,
      primaryBorderColor: nodeBorder,
      primaryTextColor: foreground,
      lineColor: line,
      edgeLabelBackground: background,
      labelBackgroundColor: background,
      clusterBkg: muted,
      clusterBorder: border,
      titleColor: foreground,
      actorBkg: card,
      actorBorder: nodeBorder,
      actorTextColor: foreground,
      actorLineColor: line,
      noteBkgColor: muted,
      noteBorderColor: border,
      noteTextColor: foreground,
      activationBkgColor: muted,
      activationBorderColor: border,
      // The renderer's defaults for these only suit a light theme.
      background,
      rowOdd: card,
      rowEven: muted,
      erMarkerFill: background,
      sequenceNumberColor: background,
      pieStrokeColor: background,
      pieOuterStrokeColor: background,
      pieOpacity: '1',
      gridColor: nodeBorder,
      sectionBkgColor: nodeBorder,
      altSectionBkgColor: background,
      doneTaskBkgColor: border,
      doneTaskBorderColor: nodeBorder,
      critTextColor: foreground,
      ...paletteVariables(palette, tokens),
      ...c4Variables(tokens),
    },
  };
}
