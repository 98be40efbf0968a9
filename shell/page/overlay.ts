// What the shell itself draws in the page, in the application's colours and out of reach of the page's styles.

const BASE = `
  :host { all: initial; }
  * { box-sizing: border-box; margin: 0; }
  .panel {
    color: var(--foreground, light-dark(#1c1c24, #ececf2)); background: var(--raised, light-dark(#fff, #272734));
    border: 1px solid var(--border, light-dark(#e1e1e6, #2c2c39)); border-radius: 10px;
    box-shadow: var(--shadow-menu, 0 12px 32px -8px #0006);
    font: 400 13px/20px 'Geist Variable', system-ui, sans-serif; cursor: default; user-select: none;
  }
`;

/** A root of its own for one element, with the base styles and the given ones; it stands last in its parent. */
export function createOverlay(
  element: HTMLElement,
  styles: string,
  parent: Element = document.documentElement,
): HTMLElement {
  const host = document.createElement('div');
  const root = host.attachShadow({ mode: 'closed' });
  // A sheet made by script, since the page's policy may forbid inline styles.
  const sheet = new CSSStyleSheet();
  sheet.replaceSync(BASE + styles);
  root.adoptedStyleSheets = [sheet];
  root.append(element);
  parent.append(host);
  return host;
}
