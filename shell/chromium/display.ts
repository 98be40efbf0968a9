// Whether this process was started where windows can be shown.

/** Only on Linux do variables say so; the other systems always have a display. */
export const isDisplayNamed = (): boolean =>
  process.platform !== 'linux' || Boolean(process.env.DISPLAY || process.env.WAYLAND_DISPLAY);
