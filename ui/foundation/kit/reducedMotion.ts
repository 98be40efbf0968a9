// Whether the user asked the system for less motion, read at the moment it matters.

export const prefersReducedMotion = (): boolean => matchMedia('(prefers-reduced-motion: reduce)').matches;
