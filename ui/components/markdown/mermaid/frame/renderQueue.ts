// Answers each of the page's requests once, in the order in which they arrived.
import mermaid from 'mermaid';
import { isRecord } from '@/shared/utils/unknownValues';
import { errorMessage } from '@/ui/foundation/errorMessage';
import { RENDER_REQUEST_TYPE, RENDER_RESULT_TYPE } from '../limits';
import { TOKEN_KEYS, type MermaidRenderRequest, type MermaidRenderResult } from '../protocol';
import { FIXED_CONFIG, themeConfig } from './rendererConfig';

/**
 * Checks messages from the parent window and answers each request with an SVG or an error.
 * handleRequest ignores other messages, refuses malformed requests at once, and appends valid ones
 * to renderQueue, where render configures mermaid anew before it draws. Since render turns a
 * drawing error into a result, one bad diagram does not stop those behind it.
 */
const REFUSAL = 'mermaid render request rejected: unknown theme or missing token values';

/** Requests run one at a time, because the renderer has only one set of settings, and each request changes it. */
let renderQueue = Promise.resolve();

const isColour = (value: unknown): value is string => typeof value === 'string' && value !== '';

const hasTokens = (tokens: unknown): boolean => isRecord(tokens) && TOKEN_KEYS.every((key) => isColour(tokens[key]));

/**
 * The source and the palette are not checked here. render converts the one to a string and filters
 * the other.
 */
const isRenderRequest = (data: unknown): data is MermaidRenderRequest =>
  isRecord(data) &&
  data.type === RENDER_REQUEST_TYPE &&
  (data.theme === 'light' || data.theme === 'dark') &&
  hasTokens(data.tokens);

/**
 * The target is the origin of the request, so the browser delivers the result only while the
 * parent still has that origin.
 */
const reply = (target: string, result: MermaidRenderResult): void => window.parent.postMessage(result, target);

async function render({ id, source, theme, tokens, palette }: MermaidRenderRequest): Promise<MermaidRenderResult> {
  try {
    // A missing palette becomes an empty list, for which themeConfig leaves the palette colours to
    // the renderer.
    const colours = Array.isArray(palette) ? palette.filter(isColour) : [];
    // This resets all earlier settings.
    mermaid.initialize({ ...FIXED_CONFIG, ...themeConfig(theme, tokens, colours) });
    // Mermaid gives this id to the SVG and limits the diagram's styles to it, so diagrams inlined
    // in one page need different ids.
    const { svg } = await mermaid.render(`vexel-mermaid-${id}`, String(source));
    return { type: RENDER_RESULT_TYPE, id, svg };
  } catch (error) {
    return { type: RENDER_RESULT_TYPE, id, error: errorMessage(error) };
  }
}

export function handleRequest({ data, source, origin }: MessageEvent<unknown>): void {
  if (!isRecord(data) || data.type !== RENDER_REQUEST_TYPE || source !== window.parent) return;
  if (isRenderRequest(data)) renderQueue = renderQueue.then(async () => reply(origin, await render(data)));
  else reply(origin, { type: RENDER_RESULT_TYPE, id: typeof data.id === 'number' ? data.id : -1, error: REFUSAL });
}
