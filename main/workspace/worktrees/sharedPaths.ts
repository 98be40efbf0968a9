// Decides what a worktree shares with the user's checkout: settings, keys, notes and data, but nothing that tools make
// from the project's code. Otherwise the agent's tests could run the user's code, or the user's next build could contain
// the agent's. An unknown name is shared, because missing notes do more harm than a shared cache.
import fsp from 'node:fs/promises';
import path from 'node:path';
import { readRegularFile } from '@/main/core/openFile';

/** Made from the project's code, or valid in one checkout only. */
const BUILT_FOLDERS = new Set(
  `.angular .astro .aws-sam .content-collections .contentlayer .cxx .dart_tool .deps .direnv .docusaurus .expo .godot
  .gradle .jj .libs .next .nitro .nox .nuxt .nx .output .pixi .react-router .source .svelte-kit .tox .turbo .vite
  .vuepress .webpack .yarn __generated__ __pycache__ _site build builds CMakeFiles Debug dist generated obj out pids
  Release target var vendor`.split(/\s+/),
);
/** These count only if the whole folder is ignored. Otherwise it contains the user's own files. */
const BUILT_NAME = /(^|[-_.])(build(dir)?|dist)([-_]|$)|\..*cache$|^(android|bin|coverage|install|ios|public)$/i;
/** Compiled code, and what describes one checkout or a running server. */
const UNSHARED_FILE =
  /\.(a|class|cm[iox]|d|DS_Store|gitmodules|hi|l?o|pdm-python|pid|pnp\..*|pyc|tsbuildinfo)$|^(CMakeCache\.txt|config\.status|hot)$/;
/** A file with the first ending is compiled if the same name also exists with one of the others. */
const COMPILED_FILES: [RegExp, string[]][] = [
  [/\.css$/, ['.scss']],
  [/\.(aux|bbl|fdb_latexmk|pdf|toc)$/, ['.tex']],
  [/\.[cm]?js(\.map)?$/, ['.ts', '.tsx', '.d.ts']],
  [/\.d\.[cm]?ts(\.map)?$/, ['.ts', '.tsx', '.js']],
];

/** In a repository from the internet, the file may be huge. */
const MAX_PACKAGE_JSON_BYTES = 1024 * 1024;

export async function isShared(checkout: string, entry: string): Promise<boolean> {
  const source = path.join(checkout, entry);
  const [name, parents] = [path.basename(entry), path.dirname(entry).split('/')];
  // Ruby's packages, and the settings of an application in a folder such as "apps/vendor". The packages that other
  // languages keep in "vendor" refer to the project's code.
  if (parents.at(-1) === 'vendor' && /^(bundle$|\.env)/.test(name)) return true;
  // With a rule such as "dist/*", git lists what the folder contains, instead of the folder. Frameworks keep compiled
  // settings in a tracked "cache" folder, but one that is ignored itself may contain data.
  if (parents.some((parent) => BUILT_FOLDERS.has(parent) || parent === 'cache')) return false;
  // For git, a link to a folder on another disk is a file.
  const isFolder = (await fsp.stat(source).catch(() => undefined))?.isDirectory();
  if (isFolder) return !BUILT_FOLDERS.has(name) && !BUILT_NAME.test(name) && !(await isExported(source));
  return !UNSHARED_FILE.test(name) && !(await isCompiled(source));
}

/** Some packages compile to a folder such as "lib". Then the `package.json` beside it names a script in this folder. */
async function isExported(folder: string): Promise<boolean> {
  const file = path.join(folder, '../package.json');
  const text = await readRegularFile(file, MAX_PACKAGE_JSON_BYTES).then(String, () => '');
  const scripts = text.matchAll(/"(?:\.\/)?([^"/]+)\/[^"*]*\.[cm]?js"/g);
  return [...scripts].some(([, name]) => name === path.basename(folder));
}

/** Some compilers write next to the source. Through a link, they would change the user's file. */
async function isCompiled(file: string): Promise<boolean> {
  const endings = COMPILED_FILES.filter(([ending]) => ending.test(file));
  const sources = endings.flatMap(([ending, others]) => others.map((other) => file.replace(ending, other)));
  return Promise.any(sources.map((source) => fsp.access(source))).then(
    () => true,
    () => false,
  );
}
