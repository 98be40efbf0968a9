// A small site to try in the work panel: a form with every common type of field, a style sheet, a module, and links to
// pages inside and outside its folder.

const page = (title: string, body: string) => `<!doctype html>
<html lang="en">
  <head>
    <meta charset="utf-8" />
    <meta name="viewport" content="width=device-width" />
    <title>${title}</title>
    <link rel="stylesheet" href="style.css" />
  </head>
  <body>
    <nav><a href="index.html">Book a berth</a> <a href="about.html#tides">About the harbour</a></nav>
    <main>
${body}
    </main>
  </body>
</html>
`;

export const SITE_FILES: Readonly<Record<string, string>> = {
  'index.html': page(
    'Book a berth',
    `      <h1>Book a berth</h1>
      <form>
        <label>Name of the boat <input name="boat" required autofocus /></label>
        <label>Berth
          <select name="berth">
            <option>North quay</option>
            <option>South quay</option>
            <option>Old basin</option>
          </select>
        </label>
        <label>Arrival <input name="arrival" type="date" /></label>
        <label>Papers <input name="papers" type="file" /></label>
        <label>Anything else <textarea name="note" rows="3"></textarea></label>
        <label class="tick"><input name="crane" type="checkbox" /> We need the crane</label>
        <button>Book</button>
      </form>
      <output></output>
      <script type="module" src="booking.js"></script>`,
  ),
  'about.html': page(
    'About the harbour',
    `      <h1>About the harbour</h1>
      <p>Three quays, one crane and a keeper who has seen every storm since 1981.</p>
      <h2 id="tides">Tides</h2>
      <p>The old basin falls dry for two hours. <a href="https://example.com/tides">The tables</a> say when.</p>`,
  ),
  'style.css': `:root {
  color-scheme: light dark;
  font: 15px/1.5 system-ui, sans-serif;
}
body {
  max-width: 30rem;
  margin: 0 auto;
  padding: 1.5rem;
}
nav a {
  margin-right: 1rem;
}
form {
  display: grid;
  gap: 0.9rem;
}
label:not(.tick) {
  display: grid;
  gap: 0.25rem;
}
input:not([type='checkbox']),
select,
textarea,
button {
  padding: 0.4rem 0.6rem;
  font: inherit;
}
`,
  'booking.js': `const form = document.querySelector('form');
form.addEventListener('submit', (event) => {
  event.preventDefault();
  const booking = new FormData(form);
  if (!confirm(\`Book \${booking.get('berth')} for \${booking.get('boat')}?\`)) return;
  document.querySelector('output').textContent = \`\${booking.get('boat')} is expected at the \${booking.get('berth')}.\`;
});
`,
};
