// The code editor's two themes, in the application's colours. All editors share one theme at a time.
import { useEffect } from 'react';
import { useUiStore, type ResolvedTheme } from '@/ui/foundation/stores/uiStore';
import { editor } from './monaco';

const THEME_NAMES: Record<ResolvedTheme, string> = { light: 'vexel-light', dark: 'vexel-dark' };
/** The library's own themes, for the system's high contrast mode. */
const HIGH_CONTRAST_THEMES: Record<ResolvedTheme, string> = { light: 'hc-light', dark: 'hc-black' };
const highContrast = matchMedia('(forced-colors: active)');

/** The colours are the same as for code in a conversation. */
const TOKENS: Readonly<Record<string, string>> = {
  '--code-keyword': 'keyword type tag.css tag.scss tag.less operator.sql',
  '--code-string': 'string regexp attribute.value string.value.json',
  '--code-name':
    'tag attribute.name key string.key.json type.yaml type.identifier predefined annotation string.link keyword.md',
  '--code-number': 'number constant variable metatag attribute.value.number attribute.value.hex attribute.value.unit',
  '--code-comment': 'comment comment.doc',
};

/**
 * Reads a colour of `ui/theme.css` in the element's theme, applies `alpha`, and returns it in the editor's hex format.
 */
function readColour(element: HTMLElement, name: string, alpha: number): string {
  element.style.color = `var(${name})`;
  const [red = 0, green = 0, blue = 0, own = 1] = (getComputedStyle(element).color.match(/[\d.]+/g) ?? []).map(Number);
  return [red, green, blue, Math.round(own * alpha * 255)].reduce(
    (digits, part) => digits + part.toString(16).padStart(2, '0'),
    '#',
  );
}

function defineTheme(theme: ResolvedTheme, read: (name: string, alpha?: number) => string): void {
  const clear = '#00000000';
  editor.defineTheme(THEME_NAMES[theme], {
    base: theme === 'dark' ? 'vs-dark' : 'vs',
    inherit: false,
    rules: [
      ...Object.entries(TOKENS).flatMap(([name, tokens]) =>
        tokens.split(' ').map((token) => ({ token, foreground: read(name) })),
      ),
      { token: 'emphasis', fontStyle: 'italic' },
      { token: 'strong', fontStyle: 'bold' },
    ],
    colors: {
      foreground: read('--foreground'),
      focusBorder: read('--accent'),
      'editor.background': read('--surface'),
      'editor.foreground': read('--foreground'),
      'editorLineNumber.foreground': read('--muted-foreground'),
      'editorLineNumber.activeForeground': read('--foreground'),
      'editorCursor.foreground': read('--accent'),
      'editor.selectionBackground': read('--accent', 0.3),
      'editor.inactiveSelectionBackground': read('--accent', 0.14),
      'editor.rangeHighlightBackground': read('--hover'),
      'editor.findMatchBackground': read('--attention', 0.5),
      'editor.findMatchHighlightBackground': read('--attention', 0.25),
      'editorIndentGuide.background1': read('--border'),
      'editorIndentGuide.activeBackground1': read('--border'),
      'editorWidget.background': read('--raised'),
      'editorWidget.foreground': read('--foreground'),
      'editorWidget.border': read('--border'),
      'widget.shadow': clear,
      'input.background': read('--surface'),
      'input.foreground': read('--foreground'),
      'input.border': read('--border-emphasis'),
      'input.placeholderForeground': read('--muted-foreground'),
      'inputOption.activeBackground': read('--accent-soft'),
      'inputOption.activeForeground': read('--foreground'),
      'inputOption.activeBorder': read('--accent'),
      'button.background': read('--accent'),
      'button.foreground': read('--on-accent'),
      'toolbar.hoverBackground': read('--hover'),
      'menu.background': read('--raised'),
      'menu.foreground': read('--foreground'),
      'menu.border': read('--border'),
      'menu.selectionBackground': read('--hover'),
      'menu.selectionForeground': read('--foreground'),
      'menu.separatorBackground': read('--border'),
      'scrollbar.shadow': clear,
      'scrollbarSlider.background': read('--border-emphasis'),
      'scrollbarSlider.hoverBackground': read('--faint'),
      'scrollbarSlider.activeBackground': read('--faint'),
      'editorOverviewRuler.border': clear,
      // So pale that every colour of the code stays legible, even where both backgrounds overlap.
      'diffEditor.insertedLineBackground': read('--success', 0.06),
      'diffEditor.removedLineBackground': read('--destructive', 0.06),
      'diffEditor.insertedTextBackground': read('--success', 0.08),
      'diffEditor.removedTextBackground': read('--destructive', 0.08),
      'diffEditor.border': read('--border'),
      'diffEditor.diagonalFill': read('--border'),
      'diffEditor.unchangedRegionBackground': read('--code'),
      'diffEditor.unchangedRegionForeground': read('--muted-foreground'),
      'diffEditor.unchangedRegionShadow': clear,
      'diffEditor.unchangedCodeBackground': clear,
      'diffEditorOverview.insertedForeground': read('--success', 0.6),
      'diffEditorOverview.removedForeground': read('--destructive', 0.6),
    },
  });
}

let areDefined = false;

export function defineCodeEditorThemes(): void {
  if (areDefined) return;
  areDefined = true;
  // Only one theme is active, so reading the other one requires an element with its class.
  const probe = document.body.appendChild(document.createElement('div'));
  // In high contrast mode all colours would be the same, and the editor fails with such a theme.
  probe.style.forcedColorAdjust = 'none';
  for (const theme of ['light', 'dark'] as const) {
    probe.className = theme;
    defineTheme(theme, (name, alpha = 1) => readColour(probe, name, alpha));
  }
  probe.remove();
}

export const getCodeEditorTheme = (): string =>
  (highContrast.matches ? HIGH_CONTRAST_THEMES : THEME_NAMES)[useUiStore.getState().resolvedTheme];

/** Keeps the editors in the application's theme. */
export function useCodeEditorTheme(): void {
  const theme = useUiStore((state) => state.resolvedTheme);
  useEffect(() => {
    const apply = () => editor.setTheme(getCodeEditorTheme());
    apply();
    highContrast.addEventListener('change', apply);
    return () => highContrast.removeEventListener('change', apply);
  }, [theme]);
}
