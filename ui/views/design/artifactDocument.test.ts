// Tests which of the files that an artifact refers to are embedded in its document.
import { expect, it } from 'vitest';
import { inlineArtifactAssets } from './artifactDocument';

const PAGE = { path: '/data/a/p/s/site/index.html', name: 'site/index.html' };

/** Every file below /data/a exists, except those with "lost" in their path. */
async function inline(content: string, page = PAGE) {
  const reads: string[] = [];
  const text = await inlineArtifactAssets(content, page, async (path) => {
    reads.push(path);
    if (path.includes('lost')) throw new Error('ENOENT');
    return { data: 'AQID', mimeType: 'image/png' };
  });
  return { text, reads };
}

const DATA_URL = 'data:image/png;base64,AQID';

it.each([
  ['<img src="logo.png">', `<img src="${DATA_URL}">`, 'site/logo.png'],
  [
    `<IMG alt="a > b" class=x\n SRC = './img/a%20b.png?v=2#top' />`,
    `<IMG alt="a > b" class=x\n SRC = '${DATA_URL}' />`,
    'site/img/a b.png',
  ],
  ['<img src="../img/x.png">', `<img src="${DATA_URL}">`, 'img/x.png'],
  ['a{background:URL( "bg.jpg" )}', `a{background:url("${DATA_URL}")}`, 'site/bg.jpg'],
  ['a{background:url(bg.jpg) top}', `a{background:url(${DATA_URL}) top}`, 'site/bg.jpg'],
])('embeds the file in %s', async (content, expected, file) => {
  expect(await inline(content)).toEqual({ text: expected, reads: [`/data/a/p/s/${file}`] });
});

it.each([
  '../../x.png',
  '../../s2/x.png',
  '..%2F..%2Fx.png',
  'HTTPS://a.b/x.png',
  'Data:image/png;base64,AA',
  'javascript:x.png',
  'about:blank',
  '#section',
  '/abs/x.png',
  'C:\\x.png',
  '~/x.png',
  ' ',
])('reads no file for %s', async (reference) => {
  const content = `<img src="${reference}"><style>a{background:url("${reference}")}</style>`;
  expect(await inline(content)).toEqual({ text: content, reads: [] });
});

it('reads a file only once, even if it is missing, and leaves the rest of the text unchanged', async () => {
  const rest =
    '<img src="lost.png"><i style="background:url(lost.png)"></i><script src="a.js"></script><img data-src="b.png"><img src=c.png>';
  const { text, reads } = await inline(`<img src="a.png"><img src='./a.png'><b style="background:url(a.png)">${rest}`);
  expect(text).toBe(`<img src="${DATA_URL}"><img src='${DATA_URL}'><b style="background:url(${DATA_URL})">${rest}`);
  expect(reads).toEqual(['/data/a/p/s/site/a.png', '/data/a/p/s/site/lost.png']);
});

it('doesn’t let a document grow beyond what the window can handle', async () => {
  const picture = { data: 'A'.repeat(6_000_000), mimeType: 'image/png' };
  const text = await inlineArtifactAssets('<img src="a.png">'.repeat(1000), PAGE, () => Promise.resolve(picture));
  expect(text.length).toBeLessThan(51_000_000);
  expect(text.split('<img src="a.png">')).toHaveLength(993);
});

it('resolves Windows paths', async () => {
  const page = { path: 'C:\\data\\s\\site\\index.html', name: 'site/index.html' };
  expect((await inline('<img src="../x.png"><img src="../../y.png">', page)).reads).toEqual(['C:/data/s/x.png']);
});

it('processes long and unfinished text quickly', async () => {
  const picture = `<img src="data:image/png;base64,${'A'.repeat(4_000_000)}">`;
  expect((await inline(picture)).text).toBe(picture);
  await inline('<img '.repeat(20_000) + 'url('.repeat(20_000));
  await inline(`<img "`.repeat(20_000));
});
