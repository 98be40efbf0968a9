// Determines a file's language in the editor from its name.

const EXTENSIONS: Readonly<Record<string, string>> = {
  typescript: 'ts tsx',
  javascript: 'js jsx mjs cjs',
  json: 'json jsonc',
  css: 'css',
  scss: 'scss',
  less: 'less',
  html: 'html htm',
  markdown: 'md markdown',
  python: 'py',
  go: 'go',
  rust: 'rs',
  java: 'java',
  c: 'c h',
  cpp: 'cpp cc hpp',
  shell: 'sh bash',
  yaml: 'yml yaml',
  xml: 'xml svg',
  sql: 'sql',
  ini: 'toml ini',
};

const BY_EXTENSION = new Map(
  Object.entries(EXTENSIONS).flatMap(([language, extensions]) =>
    extensions.split(' ').map((extension) => [extension, language]),
  ),
);

/** Returns "plaintext" for all other files. */
export function detectLanguage(filePath: string): string {
  const path = filePath.toLowerCase();
  const name = path.slice(path.lastIndexOf('/') + 1);
  if (name === 'dockerfile' || name === 'makefile') return name;
  return BY_EXTENSION.get(path.slice(path.lastIndexOf('.') + 1)) ?? 'plaintext';
}
