// The view of the mode on screen.

export function ViewSession() {
  return <main className="min-h-0 flex-1" />;
}
