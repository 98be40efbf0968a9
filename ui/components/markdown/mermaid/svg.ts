// Handles a diagram's SVG: removes everything that refers to other places, measures it, and converts it to PNG.

const URL_ATTRS = ['href', 'xlink:href'];

function parseXml(svg: string): Element | null {
  const parsed = new DOMParser().parseFromString(svg, 'image/svg+xml');
  return parsed.querySelector('parsererror') ? null : parsed.documentElement;
}

/**
 * Uses the HTML parser, which is more tolerant. It treats `xmlns` as a plain attribute, which is removed here because
 * the serialiser adds its own.
 */
function repairSvg(svg: string): Element | null {
  const root = new DOMParser().parseFromString(svg, 'text/html').querySelector('svg');
  for (const element of root ? withDescendants(root) : []) {
    if (element.getAttribute('xmlns') === element.namespaceURI) element.removeAttribute('xmlns');
  }
  return root;
}

const parseSvg = (svg: string): Element | null => parseXml(svg) ?? repairSvg(svg);

const withDescendants = (root: Element): Element[] => [root, ...root.querySelectorAll('*')];

/**
 * Only references to a part of the same picture are safe. Loading an image from the web would send its address to
 * the server, and the address may contain private data.
 */
const isUnsafeUrl = (value: string): boolean => !value.trim().startsWith('#');

/** A diagram's author can choose any class names, and the page's styles would apply to one such as "hidden". */
function keepOwnClasses(element: Element, ownStyles: string): void {
  const kept = [...element.classList].filter((name) => ownStyles.includes(`.${name}`));
  if (kept.length > 0) element.setAttribute('class', kept.join(' '));
  else element.removeAttribute('class');
}

/** Returns markup that is safe in the page, or an empty string if the SVG can't be parsed. */
export function scrubMermaidSvg(svg: string): string {
  const root = parseSvg(svg);
  if (!root) return '';
  for (const link of root.querySelectorAll('a')) link.replaceWith(...link.childNodes);
  const ownStyles = root.querySelector('style')?.textContent ?? '';
  for (const element of withDescendants(root)) {
    keepOwnClasses(element, ownStyles);
    for (const name of URL_ATTRS) {
      if (isUnsafeUrl(element.getAttribute(name) ?? '#')) element.removeAttribute(name);
    }
  }
  return new XMLSerializer().serializeToString(root);
}

export interface SvgSize {
  width: number;
  height: number;
}

function toSize(width: number, height: number): SvgSize | undefined {
  return [width, height].every((side) => Number.isFinite(side) && side > 0) ? { width, height } : undefined;
}

const plainNumber = (text: string | null): number => (/^(?:\d+\.?\d*|\.\d+)$/.test(text ?? '') ? Number(text) : 0);

export function svgIntrinsicSize(svg: string): SvgSize | undefined {
  const root = parseXml(svg);
  if (!root) return undefined;
  const box = (root.getAttribute('viewBox') ?? '').trim().split(/[\s,]+/);
  return (
    toSize(plainNumber(root.getAttribute('width')), plainNumber(root.getAttribute('height'))) ??
    (box.length === 4 ? toSize(Number(box[2]), Number(box[3])) : undefined)
  );
}

/** Returns a data URL. */
export async function rasterizeSvgToPng(
  svg: string,
  { scale, background }: { scale: number; background?: string },
): Promise<string> {
  const size = svgIntrinsicSize(svg);
  if (!size) throw new Error('diagram SVG has no resolvable width/height');
  const image = new Image();
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(svg)}`;
  await image.decode().catch((cause: unknown) => {
    throw new Error('diagram SVG failed to decode for rasterization', { cause });
  });

  const canvas = document.createElement('canvas');
  canvas.width = Math.ceil(size.width * scale);
  canvas.height = Math.ceil(size.height * scale);
  const context = canvas.getContext('2d');
  if (!context) throw new Error('canvas 2d context unavailable');
  if (background) {
    context.fillStyle = background;
    context.fillRect(0, 0, canvas.width, canvas.height);
  }
  context.drawImage(image, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}
