// Whether the user has asked the system for reduced motion. This is read again on every call.

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;
