// Handles `alert`, `confirm` and `prompt` in a view's page. They block the page's scripts until the user has answered,
// so the window shows them only over the view, and everything else continues to work.
import { dialogChannel, type DialogAnswer, type ViewDialog } from '../../viewWire';
import type { Params, Session } from '../connection';
import type { ChromiumPage } from '../page';

/**
 * After this many questions without any other action by the user, the page may be asking in a loop, so the next dialog
 * offers to stop it.
 */
const MAX_QUESTIONS = 2;
/**
 * The delay before each automatic answer, once the user has stopped a page's questions. Without it, a page that asks in
 * a loop would keep the application busy.
 */
const SILENT_ANSWER_MS = 100;

export class ViewDialogs {
  private session?: Session;
  private dialog?: ViewDialog;
  private asked = 0;
  private isStopped = false;

  constructor(
    private readonly id: number,
    private readonly page: ChromiumPage,
    /** Converts an address of the views' browser to the application's. */
    private readonly toAppUrl: (browserUrl: string) => string,
    onAnswer: () => void,
  ) {
    page.own.set(dialogChannel(id), (answer: DialogAnswer) => {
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

  /** Called when the user has clicked or pressed a key in the page. */
  onGesture(): void {
    this.asked = 0;
  }

  /** Called when the page is gone, and its question with it. */
  disconnect(): void {
    this.session = undefined;
    if (this.dialog) this.show(undefined);
  }

  /** Shows an open question again, in case the window has loaded a new page. */
  draw(): void {
    if (this.dialog) this.show(this.dialog);
  }

  end(): void {
    this.disconnect();
    this.page.own.delete(dialogChannel(this.id));
  }

  private onOpening({ type, url, message, defaultPrompt }: Params): void {
    // The user has already decided to reload or leave the page, so don't ask for confirmation.
    if (type === 'beforeunload') this.answer({ accept: true });
    else if (this.isStopped) setTimeout(() => this.answer({ accept: false }), SILENT_ANSWER_MS);
    else {
      this.asked += 1;
      this.show({
        kind: type as ViewDialog['kind'],
        from: nameOf(this.toAppUrl(String(url))),
        message: String(message),
        text: String(defaultPrompt ?? ''),
        canStop: this.asked > MAX_QUESTIONS,
      });
    }
  }

  private answer({ accept, text, stop }: DialogAnswer): void {
    if (stop) this.isStopped = true;
    this.session?.tell('Page.handleJavaScriptDialog', { accept, promptText: text });
  }

  private show(dialog: ViewDialog | undefined): void {
    this.dialog = dialog;
    this.page.sendOwn('view-dialog', { id: this.id, dialog });
  }
}

/** Returns the host of a website, or the name of a file. */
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
