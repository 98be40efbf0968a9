// Reading values whose form nobody has checked: they come from files, from the harness or from the page.

export const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && !Array.isArray(value);

export const isFilledText = (value: unknown): value is string => typeof value === 'string' && value !== '';

/** The value when it is text, else nothing. */
export const asText = (value: unknown): string | undefined => (typeof value === 'string' ? value : undefined);

/** The value when it is a number, else nothing. */
export const asNumber = (value: unknown): number | undefined => (typeof value === 'number' ? value : undefined);
