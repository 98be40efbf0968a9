// Draws diagrams in a hidden, sandboxed frame, so that a renderer that is manipulated or hangs can't affect the page.
// The frame is created for the first diagram, and replaced if it doesn't answer.
import { isRecord } from '@/shared/utils/unknownValues';
import {
  MAX_MERMAID_SVG_CHARS,
  MERMAID_RENDER_TIMEOUT_MS,
  RENDER_REQUEST_TYPE,
  RENDER_RESULT_TYPE,
  RENDER_TIMED_OUT_REASON,
  SVG_TOO_LARGE_REASON,
} from './limits';
import type { MermaidRenderRequest, MermaidTheme } from './protocol';
import { readMermaidThemeTokens, readThemePalette } from './themeTokens';

const FRAME_LOAD_TIMEOUT_MS = 10_000;
const CACHE_LIMIT = 50;
const FRAME_STYLE = 'position: fixed; bottom: 0; left: 0; width: 0; height: 0; border: 0; visibility: hidden';

interface InFlight {
  request: Omit<MermaidRenderRequest, 'type' | 'id'>;
  resolve(svg: string): void;
  reject(error: unknown): void;
  /** The request has already timed out once. */
  retried: boolean;
}

type Pending = InFlight & { timeout: ReturnType<typeof setTimeout> };

/** SVG that has not been scrubbed yet, by theme and source. The least recently used entry comes first. */
const cache = new Map<string, Promise<string>>();
const pending = new Map<number, Pending>();
let iframe: HTMLIFrameElement | undefined;
let frameReady: Promise<HTMLIFrameElement> | undefined;
let listenerAttached = false;
let nextId = 0;

const cacheKey = (source: string, theme: MermaidTheme): string => `${theme}:\0${source}`;

/** The page's own origin, because the content security policy allows no other one in a frame. */
const mermaidFrameUrl = (): string =>
  new URL('/components/markdown/mermaid/frame/mermaid-frame.html', location.href).href;

/** Returns the diagram as SVG, which still has to be scrubbed. `theme` must be the current theme. */
export function renderMermaid(source: string, theme: MermaidTheme): Promise<string> {
  const key = cacheKey(source, theme);
  const svg = cache.get(key) ?? renderUncached(key, source, theme);
  cache.delete(key);
  if (cache.size >= CACHE_LIMIT) cache.delete(cache.keys().next().value!);
  cache.set(key, svg);
  return svg;
}

function renderUncached(key: string, source: string, theme: MermaidTheme): Promise<string> {
  // Read the colours now, because the page may have switched to the other theme by the time the frame has loaded.
  const request = { source, theme, tokens: readMermaidThemeTokens(), palette: readThemePalette() };
  const svg: Promise<string> = new Promise<string>((resolve, reject) =>
    requestRender({ request, resolve, reject, retried: false }),
  ).catch((error: unknown) => {
    const isLasting = error instanceof Error && error.message === SVG_TOO_LARGE_REASON;
    if (!isLasting && cache.get(key) === svg) cache.delete(key);
    throw error;
  });
  return svg;
}

function requestRender(inFlight: InFlight): void {
  reapDetachedFrame();
  ensureFrameReady().then(
    (frame) => (frame === iframe ? postRenderRequest(frame, inFlight) : requestRender(inFlight)),
    inFlight.reject,
  );
}

function ensureFrameReady(): Promise<HTMLIFrameElement> {
  if (!listenerAttached) window.addEventListener('message', handleResult);
  listenerAttached = true;
  return (frameReady ??= new Promise((resolve, reject) => {
    const frame = document.createElement('iframe');
    frame.setAttribute('sandbox', 'allow-scripts');
    frame.setAttribute('aria-hidden', 'true');
    frame.title = 'mermaid-renderer';
    frame.style.cssText = FRAME_STYLE;
    const timer = setTimeout(() => {
      if (frame === iframe) dropFrame();
      reject(new Error('mermaid render frame failed to load'));
    }, FRAME_LOAD_TIMEOUT_MS);
    frame.addEventListener('load', () => {
      clearTimeout(timer);
      resolve(frame);
    });
    frame.src = mermaidFrameUrl();
    document.body.append(frame);
    iframe = frame;
  }));
}

function postRenderRequest(frame: HTMLIFrameElement, inFlight: InFlight): void {
  const id = nextId++;
  pending.set(id, { ...inFlight, timeout: setTimeout(() => onRenderTimeout(id), MERMAID_RENDER_TIMEOUT_MS) });
  const request: MermaidRenderRequest = { type: RENDER_REQUEST_TYPE, id, ...inFlight.request };
  // A sandboxed frame has no origin that could be specified here.
  frame.contentWindow?.postMessage(request, '*');
}

const isRenderResult = (data: unknown): data is { id: number; svg?: unknown; error?: unknown } =>
  isRecord(data) && data.type === RENDER_RESULT_TYPE && typeof data.id === 'number';

function handleResult({ data, source }: MessageEvent<unknown>): void {
  if (!isRenderResult(data) || source !== iframe?.contentWindow) return;
  const entry = take(data.id);
  const { svg, error } = data;
  if (typeof svg !== 'string')
    entry?.reject(new Error((typeof error === 'string' && error) || 'mermaid render failed'));
  else if (svg.length > MAX_MERMAID_SVG_CHARS) entry?.reject(new Error(SVG_TOO_LARGE_REASON));
  else entry?.resolve(svg);
}

/** The frame draws one diagram at a time, so all requests that are waiting for this one are lost with it. */
function onRenderTimeout(id: number): void {
  const late = take(id);
  if (!late) return;
  dropFrame();
  for (const entry of [late, ...takeAll()]) {
    if (entry.retried) entry.reject(new Error(RENDER_TIMED_OUT_REASON));
    else requestRender({ ...entry, retried: true });
  }
}

function take(id: number): InFlight | undefined {
  const entry = pending.get(id);
  clearTimeout(entry?.timeout);
  pending.delete(id);
  return entry;
}

const takeAll = (): InFlight[] => [...pending.keys()].flatMap((id) => take(id) ?? []);

function dropFrame(): void {
  iframe?.remove();
  iframe = undefined;
  frameReady = undefined;
}

function reapDetachedFrame(): void {
  if (!iframe || iframe.isConnected) return;
  dropFrame();
  for (const entry of takeAll()) entry.reject(new Error('mermaid render frame detached'));
}
