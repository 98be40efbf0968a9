// Sets the theme before the first paint. Copied as it is, since the page's policy allows no inline scripts.
// The store in ui/foundation/stores/uiStore.ts takes over with the same rules.
(() => {
  let preference = null;
  let system = 'dark';
  try {
    preference = localStorage.getItem('vexel-theme');
  } catch {
    // No storage: follow the system.
  }
  try {
    system = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  } catch {
    // No answer: dark.
  }
  const theme = preference === 'light' || preference === 'dark' ? preference : system;
  document.documentElement.classList.toggle('dark', theme === 'dark');
})();
