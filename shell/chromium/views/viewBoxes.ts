// The boxes of a view's page: alert, confirm and prompt. Its scripts stand still until the user has answered, so the
// window draws them over the view alone, and everything else goes on.
import { boxChannel, type BoxAnswer, type ViewBox } from '../../viewWire';
import type { Params, Session } from '../connection';
import type { ChromiumPage } from '../page';

/** A page that has asked this often, while the user did nothing else in it, may be one that never ends. */
const PATIENCE = 2;
/** A page that nobody listens to any more, and that asks in a loop, must not keep the application busy. */
const SILENT_ANSWER_MS = 100;

export class ViewBoxes {
  private session?: Session;
  private box?: ViewBox;
  private asked = 0;
  private isStopped = false;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
    /** The application's address for one of the views' browser. */
    private readonly toAppUrl: (browserUrl: string) => string,
    onAnswer: () => void,
  ) {
    page.own.set(boxChannel(id), (answer: BoxAnswer) => {
      onAnswer();
      this.answer(answer);
    });
  }

  connect(session: Session): void {
    this.session = session;
    session.on('Page.javascriptDialogOpening', (params) => this.onOpening(params));
    session.on('Page.javascriptDialogClosed', () => this.show(undefined));
    session.on('Page.frameNavigated', ({ frame }) => {
      if ((frame as { parentId?: string }).parentId) return;
      this.asked = 0;
      this.isStopped = false;
    });
  }

  /** The user clicked or pressed a key in the page. */
  onGesture(): void {
    this.asked = 0;
  }

  /** The page is gone, and what it asked with it. */
  disconnect(): void {
    this.session = undefined;
    if (this.box) this.show(undefined);
  }

  /** The window may have lost it with a page of its own. */
  draw(): void {
    if (this.box) this.show(this.box);
  }

  end(): void {
    this.disconnect();
    this.page.own.delete(boxChannel(this.id));
  }

  private onOpening({ type, url, message, defaultPrompt }: Params): void {
    // Whoever reloads or leaves a page means it.
    if (type === 'beforeunload') this.answer({ accept: true });
    else if (this.isStopped) setTimeout(() => this.answer({ accept: false }), SILENT_ANSWER_MS);
    else {
      this.asked += 1;
      this.show({
        kind: type as ViewBox['kind'],
        from: nameOf(this.toAppUrl(String(url))),
        message: String(message),
        text: String(defaultPrompt ?? ''),
        canStop: this.asked > PATIENCE,
      });
    }
  }

  private answer({ accept, text, stop }: BoxAnswer): void {
    if (stop) this.isStopped = true;
    this.session?.tell('Page.handleJavaScriptDialog', { accept, promptText: text });
  }

  private show(box: ViewBox | undefined): void {
    this.box = box;
    this.page.sendOwn('view-box', { id: this.id, box });
  }
}

/** A site by its host, a file by its name. */
function nameOf(url: string): string {
  if (!URL.canParse(url)) return 'This page';
  const { protocol, host, pathname } = new URL(url);
  const name = /^https?:$/.test(protocol) ? host : pathname.split('/').at(-1)!;
  try {
    return decodeURIComponent(name) || 'This page';
  } catch {
    return name;
  }
}
