// Determines whether two git remote URLs refer to the same repository, and which URL a workspace can fetch it from.
import { RemoteSessionError } from '@/main/core/remoteSessionErrors';

/** The session's project can't be used in the remote workspace. The message is for the user. */
export class ProjectRepoRefusal extends Error {
  override name = 'ProjectRepoRefusal';

  constructor(
    readonly kind: 'no-folder' | 'unreadable' | 'not-a-repo' | 'no-origin' | 'no-default-branch' | 'mismatch',
    message: string,
  ) {
    super(message);
  }
}

const DEFAULT_PORTS: Readonly<Record<string, string>> = { ssh: '22', https: '443', http: '80', git: '9418' };

const normalizeRemoteUrl = (url: string): string =>
  url
    .trim()
    .replace(/[/\\]+$/, '')
    .replace(/\.git$/, '');

/** Parses `host:path`, with or without a user. Windows paths look similar, but are not remotes. */
function parseScpRemote(url: string): { host: string; path: string } | undefined {
  const normalized = normalizeRemoteUrl(url);
  if (/^[a-z][a-z\d+.-]*:\/\//i.test(normalized) || /^[a-z]:[/\\]/i.test(normalized)) return undefined;
  const [, host, path] = /^(?:[^@/]+@)?([^/:]+):(.+)$/.exec(normalized) ?? [];
  return host && path ? { host: host.toLowerCase(), path } : undefined;
}

/** Returns the same text for all URLs of a repository, without the scheme, user name and password. */
export function remoteRepoIdentity(url: string): string {
  const scp = parseScpRemote(url);
  if (scp) return `${scp.host}/${scp.path.replace(/^\//, '')}`;
  const normalized = normalizeRemoteUrl(url);
  const [, scheme, authority, path = ''] = /^([a-z][a-z\d+.-]*):\/\/([^/]*)(.*)$/i.exec(normalized) ?? [];
  if (scheme === undefined || authority === undefined) return normalized.replaceAll('\\', '/');
  const host = authority.slice(authority.lastIndexOf('@') + 1).toLowerCase();
  const port = DEFAULT_PORTS[scheme.toLowerCase()];
  return (port && host.endsWith(`:${port}`) ? host.slice(0, -port.length - 1) : host) + path;
}

/** A relative path starts in the user's home on the server. */
function scpRemotePathKind(url: string): 'absolute' | 'relative' | undefined {
  const scp = parseScpRemote(url);
  return scp && (scp.path.startsWith('/') ? 'absolute' : 'relative');
}

export function assertSameRemoteRepo(discoveredUrl: string, workspaceRemoteUrl: string): void {
  const discovered = remoteRepoIdentity(discoveredUrl);
  const inWorkspace = remoteRepoIdentity(workspaceRemoteUrl);
  if (!discovered || !inWorkspace) {
    throw new ProjectRepoRefusal(
      'mismatch',
      "Could not confirm that the remote workspace clone and the project's origin are the same repository because at least one remote URL has no repository identity. Fix the project's origin remote or remove the old clone from the workspace, then retry.",
    );
  }
  const kinds = [scpRemotePathKind(discoveredUrl), scpRemotePathKind(workspaceRemoteUrl)];
  if (kinds.includes('absolute') && kinds.includes('relative')) {
    throw new ProjectRepoRefusal(
      'mismatch',
      "The project's origin and the remote workspace clone use scp-style paths that differ by relative vs absolute form, so they can refer to different repositories. Fix the project's origin remote to use the same path form as the workspace clone, or remove the old clone from the workspace, then retry.",
    );
  }
  if (discovered === inWorkspace) return;
  throw new ProjectRepoRefusal(
    'mismatch',
    `The clone on the remote workspace points at '${inWorkspace}', but the project's origin is '${discovered}'. Remove the old clone from the workspace (or fix the project's origin remote), then retry.`,
  );
}

/**
 * Workspaces don't have the user's SSH keys. The usual hosts offer the same repositories over HTTPS, so the URL is
 * converted if possible.
 */
export function transferUrl(originUrl: string, workspaceId: string): string {
  const [, host, repository] =
    /^(?:git@([^/:@\s]+):|ssh:\/\/git@([^/:@\s]+)\/)([^/?#][^?#]*)$/i.exec(originUrl)?.filter(Boolean) ?? [];
  if (host && repository) return `https://${host}/${repository}`;
  if (/^(?:git\+ssh|ssh\+git|ssh):\/\//i.test(originUrl) || parseScpRemote(originUrl)) {
    throw new RemoteSessionError(
      `Remote workspace '${workspaceId}' does not support SSH for repository transfer. Set the project's origin to an HTTPS URL, then retry.`,
    );
  }
  return originUrl;
}
