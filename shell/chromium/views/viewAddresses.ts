// What the addresses for embedded views are called in their browser, which opens no pages of a scheme that it does not
// know. Each top folder there is a site of its own, so that the pages of one share nothing with those of another:
// `vexel-file://local/<folder>/a.html` is `https://local.vexel-file-<hash of the folder>.localhost/<folder>/a.html`.
// The hash also keeps these names apart from those of development servers. No such host is ever asked.
import { createHash } from 'node:crypto';
import type { SchemeRegistry } from '../requests';

export class ViewAddresses {
  constructor(private readonly schemes: SchemeRegistry) {}

  /** An address as the views' browser knows it; all but those of the schemes for views stay as they are. */
  toBrowser(url: string): string {
    const [start, scheme = '', host = '', path = ''] = /^([a-z0-9-]+):\/\/([a-z0-9-]+)([^?#]*)/i.exec(url) ?? [''];
    if (!this.isForViews(scheme)) return url;
    const site = `${host}.${scheme}`.toLowerCase();
    return `https://${site}-${hashOf(path.split('/')[1] ?? '')}.localhost${path || '/'}${url.slice(start.length)}`;
  }

  /** The other way round. */
  toApp(browserUrl: string): string {
    const [start, host, scheme = ''] = /^https:\/\/([a-z0-9-]+)\.([a-z0-9-]+)-[0-9a-f]{32}\.localhost(?=[/?#]|$)/.exec(
      browserUrl,
    ) ?? [''];
    return this.isForViews(scheme) ? `${scheme}://${host}${browserUrl.slice(start.length)}` : browserUrl;
  }

  /** All of them, in the form of Chromium's request patterns. */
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
    // Not a name that anything could have; it still gets a site of its own.
  }
  return createHash('sha256').update(name).digest('hex').slice(0, 32);
}
