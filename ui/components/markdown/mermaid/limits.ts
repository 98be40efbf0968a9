// The limits for diagrams and the names of their messages, which the page and the frame must agree on.

export const RENDER_REQUEST_TYPE = 'vexel-mermaid-render';
export const RENDER_RESULT_TYPE = 'vexel-mermaid-result';

export const MAX_MERMAID_SOURCE_CHARS = 20_000;
export const MAX_MERMAID_SVG_CHARS = 2_000_000;
export const MAX_MERMAID_DIAGRAMS_PER_MESSAGE = 20;
export const MERMAID_RENDER_TIMEOUT_MS = 8000;

export const SOURCE_TOO_LARGE_REASON = 'its source is too large';
export const SVG_TOO_LARGE_REASON = 'its image is too large';
export const RENDER_TIMED_OUT_REASON = 'drawing it timed out';
export const DIAGRAM_LIMIT_REASON = 'there are too many diagrams in one message';
