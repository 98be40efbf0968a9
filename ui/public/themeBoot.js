// Sets the theme before the first paint. This is a separate file because the page's policy allows no inline scripts.
// The store in ui/foundation/stores/uiStore.ts takes over afterwards, with the same rules.
(() => {
  let preference = null;
  let system = 'dark';
  try {
    preference = localStorage.getItem('vexel-theme');
  } catch {
    // Without storage, follow the system.
  }
  try {
    system = matchMedia('(prefers-color-scheme: dark)').matches ? 'dark' : 'light';
  } catch {
    // If the query fails, use the dark theme.
  }
  const theme = preference === 'light' || preference === 'dark' ? preference : system;
  document.documentElement.classList.toggle('dark', theme === 'dark');
})();
