// What the pane of a design session shows when files are added, changed and removed, and reads finish in any order.
import { beforeEach, expect, it } from 'vitest';
import { type ArtifactSummary, getArtifactKind } from '@/shared/types/artifacts';
import { stubBridge } from '../session/testing/testSession';
import { filterSessionArtifacts } from './artifactPaths';
import { useDesignArtifactStore } from './designArtifactStore';

const artifact = (name: string): ArtifactSummary => ({
  path: `/s/${name}`,
  name,
  kind: getArtifactKind(name)!,
  mtimeMs: 0,
});

/** Reads that wait until the test answers them, in the order in which they were requested. */
let reads: { path: string; answer(content: string): void; fail(): void }[];

const { applyEvent, setSessionContext, selectArtifact } = useDesignArtifactStore.getState();

/** The newest name comes first. The preview is the first one unless stated otherwise. */
function push(names: string[], preview: string | null = names[0] ?? null, sessionId: string | null = 'a'): void {
  const shown = preview && { path: `/s/${preview}`, content: `pushed ${preview}`, kind: getArtifactKind(preview)! };
  applyEvent({ type: 'artifactChanged', sessionId, artifacts: names.map(artifact), preview: shown || null });
}

const shown = () => {
  const { selectedPath, preview } = useDesignArtifactStore.getState();
  return [selectedPath, preview?.content];
};

const settled = () => new Promise((resolve) => setTimeout(resolve));

beforeEach(() => {
  reads = [];
  stubBridge({
    readArtifact: (path: string) =>
      new Promise((answer, reject) => reads.push({ path, answer, fail: () => reject(new Error('too large')) })),
  });
  useDesignArtifactStore.setState(useDesignArtifactStore.getInitialState());
  setSessionContext('a', []);
});

it('shows new artifacts, and otherwise keeps the user’s choice up to date with its file', async () => {
  push(['about.html', 'index.html'], 'index.html');
  expect(shown()).toEqual(['/s/index.html', 'pushed index.html']);

  const choice = selectArtifact('/s/about.html');
  // The old text stays until the new one has been read.
  expect(shown()).toEqual(['/s/about.html', 'pushed index.html']);
  reads[0]!.answer('about');
  await choice;
  expect(shown()).toEqual(['/s/about.html', 'about']);

  push(['about.html', 'index.html'], 'index.html');
  reads[1]!.answer('about, changed');
  await settled();
  expect(shown()).toEqual(['/s/about.html', 'about, changed']);

  push(['new.html', 'about.html', 'index.html'], 'index.html');
  expect(shown()).toEqual(['/s/index.html', 'pushed index.html']);
  void selectArtifact('/s/about.html');
  push(['about.html', 'new.html', 'index.html'], 'index.html');
  expect(shown()[0]).toBe('/s/about.html');
  push([]);
  expect(shown()).toEqual([null, undefined]);
});

it('never replaces text with an older version or with that of another artifact', async () => {
  push(['a.html', 'b.html']);
  void selectArtifact('/s/b.html');
  void selectArtifact('/s/b.html');
  reads[1]!.answer('second');
  await settled();
  reads[0]!.answer('first');
  await settled();
  expect(shown()).toEqual(['/s/b.html', 'second']);

  const late = selectArtifact('/s/a.html');
  push(['a.html', 'b.html']);
  reads[2]!.answer('read before the push');
  await late;
  expect(shown()).toEqual(['/s/a.html', 'pushed a.html']);

  const failing = selectArtifact('/s/b.html');
  reads[3]!.fail();
  await expect(failing).rejects.toThrow('too large');
  expect(shown()).toEqual(['/s/b.html', undefined]);
});

it('says why the default artifact cannot be read, and can still show the others', async () => {
  const failure = () => useDesignArtifactStore.getState().failure;
  push(['index.html', 'b.html'], null);
  reads[0]!.fail();
  await settled();
  expect(shown()).toEqual(['/s/index.html', undefined]);
  expect(failure()).toContain('too large');
  const choice = selectArtifact('/s/b.html');
  expect(failure()).toBeNull();
  reads[1]!.answer('b');
  await choice;
  expect(shown()).toEqual(['/s/b.html', 'b']);

  // An older version is still on screen.
  push(['index.html', 'b.html'], null);
  reads[2]!.fail();
  await settled();
  expect(shown()).toEqual(['/s/b.html', 'b']);
  expect(failure()).toContain('too large');
  push(['b.html']);
  expect(failure()).toBeNull();
});

it('contains the artifacts of a single session', () => {
  push(['a.html']);
  push(['b.html'], 'b.html', 'b');
  push(['b.html'], 'b.html', null);
  expect(shown()).toEqual(['/s/a.html', 'pushed a.html']);
  setSessionContext('b', []);
  push(['a.html']);
  expect(useDesignArtifactStore.getState().artifacts).toEqual([]);
  expect(shown()).toEqual([null, undefined]);
});

it('offers the files that tool calls have touched, however they name them, but never a stylesheet', async () => {
  const artifacts = ['docs/readme.md', 'site/index.html', 'Index.html', 'a.css'].map(artifact);
  const choices = (named: string[], accessed: string[]) =>
    filterSessionArtifacts(artifacts, named, accessed).map(({ name }) => name);
  const offered = (...paths: string[]) => choices(paths, paths);
  expect(offered()).toEqual(['docs/readme.md', 'site/index.html', 'Index.html']);
  expect(offered('docs/readme.md')).toEqual(['docs/readme.md']);
  // The tool calls name only a file of the project. The artifacts were written by a command, so all of them are
  // offered.
  expect(offered('/project/CHANGES.md')).toEqual(offered());
  expect(offered('/elsewhere/index.html', '/s/a.css')).toEqual(['site/index.html']);
  // A command may have renamed the first one. What commands add elsewhere stays hidden.
  expect(offered('/s/home.html', '/s/docs/readme.md')).toEqual(['docs/readme.md', 'Index.html']);
  // The first one never existed: the agent failed to read it, or still asks for permission to write it.
  expect(choices(['/s/home.html', '/s/docs/readme.md'], ['/s/docs/readme.md'])).toEqual(['docs/readme.md']);

  push(['a.css', 'b.html', 'c.html'], 'a.css');
  expect(shown()[0]).toBe('/s/b.html');
  setSessionContext('a', ['c.html']);
  expect(shown()[0]).toBe('/s/c.html');
});
