import { describe, expect, it } from 'vitest';
import { assertSameRemoteRepo, ProjectRepoRefusal, remoteRepoIdentity, transferUrl } from './repoIdentity';

it.each([
  ['git@host:team/app.git', 'host/team/app'],
  ['host:/team/App', 'host/team/App'],
  ['https://host/team/app', 'host/team/app'],
  [' https://user:p@ss@HOST:443/team/app.git/ ', 'host/team/app'],
  ['ssh://git@host:22/team/app.git', 'host/team/app'],
  ['ssh://git@host:443/team/app.git', 'host:443/team/app'],
  ['https://host:8443/team/app', 'host:8443/team/app'],
  ['/srv/git/app.git', '/srv/git/app'],
  ['C:\\git\\app\\', 'C:/git/app'],
  ['.git', ''],
])('identifies %s as the repository %s', (url, identity) => expect(remoteRepoIdentity(url)).toBe(identity));

it('compares repositories independently of their URLs', () => {
  assertSameRemoteRepo('git@host:team/app.git', 'https://me:secret@host/team/app');
  const refusals = [
    ['git@host:srv/app.git', 'git@host:/srv/app.git', 'differ by relative vs absolute form'],
    ['https://me:secret@host/a', 'https://host/b', "points at 'host/b', but the project's origin is 'host/a'."],
    ['', 'https://host/b', 'has no repository identity'],
  ] as const;
  for (const [discovered, stored, message] of refusals) {
    const compare = () => assertSameRemoteRepo(discovered, stored);
    expect(compare).toThrow(ProjectRepoRefusal);
    expect(compare).toThrow(message);
  }
});

describe('the URL by which a workspace fetches', () => {
  it.each([
    ['git@host:team/app.git', 'https://host/team/app.git'],
    ['SSH://git@host/team/app.git', 'https://host/team/app.git'],
    ['https://user:secret@host/app.git', 'https://user:secret@host/app.git'],
    ['/srv/git/app.git', '/srv/git/app.git'],
  ])('for %s is %s', (origin, url) => expect(transferUrl(origin, 'w')).toBe(url));

  it.each(['ssh://git@host:2222/team/app.git', 'git+ssh://host/team/app', 'host:team/app', 'git@host:/srv/app.git'])(
    'does not exist for %s',
    (origin) => expect(() => transferUrl(origin, 'w')).toThrow("Remote workspace 'w' does not support SSH for"),
  );
});
