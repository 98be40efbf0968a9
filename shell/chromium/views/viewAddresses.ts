// Converts the addresses for embedded views to those that their browser uses, because Chromium opens no pages with an
// unknown scheme. Each top-level folder becomes a separate site, so that its pages share nothing with those of others:
// `vexel-file://local/<folder>/a.html` is `https://local.vexel-file-<hash of the folder>.localhost/<folder>/a.html`.
// The hash also prevents conflicts with the names of development servers. No request is ever sent to such a host.
import { createHash } from 'node:crypto';
import type { SchemeRegistry } from '../requests';

export class ViewAddresses {
  constructor(private readonly schemes: SchemeRegistry) {}

  /**
   * Returns the address that the views' browser uses. Only the schemes for views are converted; others stay unchanged.
   */
  toBrowser(url: string): string {
    const [start, scheme = '', host = '', path = ''] = /^([a-z0-9-]+):\/\/([a-z0-9-]+)([^?#]*)/i.exec(url) ?? [''];
    if (!this.isForViews(scheme)) return url;
    const site = `${host}.${scheme}`.toLowerCase();
    return `https://${site}-${hashOf(path.split('/')[1] ?? '')}.localhost${path || '/'}${url.slice(start.length)}`;
  }

  /** Returns the application address for one that the browser uses. */
  toApp(browserUrl: string): string {
    const [start, host, scheme = ''] = /^https:\/\/([a-z0-9-]+)\.([a-z0-9-]+)-[0-9a-f]{32}\.localhost(?=[/?#]|$)/.exec(
      browserUrl,
    ) ?? [''];
    return this.isForViews(scheme) ? `${scheme}://${host}${browserUrl.slice(start.length)}` : browserUrl;
  }

  /** Returns all converted addresses as Chromium request patterns. */
  patterns(): string[] {
    return [...this.schemes.declared.keys()]
      .filter((scheme) => this.isForViews(scheme))
      .map((scheme) => `https://*.${scheme}-*.localhost/*`);
  }

  private isForViews(scheme: string): boolean {
    return this.schemes.declared.get(scheme.toLowerCase())?.views === true;
  }
}

function hashOf(folder: string): string {
  let name = folder;
  try {
    name = decodeURIComponent(folder);
  } catch {
    // The name is malformed, so no such file exists. Use it unchanged, because the address still needs a site.
  }
  return createHash('sha256').update(name).digest('hex').slice(0, 32);
}
