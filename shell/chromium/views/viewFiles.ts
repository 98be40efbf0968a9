// Shows the desktop's file dialog for the file fields in a view's pages.
import type { OpenDialogOptions } from '../../contract';
import type { Session } from '../connection';

export type ChooseFiles = (options: OpenDialogOptions) => Promise<string[]>;

export class ViewFiles {
  /** While a dialog is open, further requests of the page are ignored. */
  private isOpen = false;

  constructor(private readonly choose: ChooseFiles) {}

  /** Called for the view's page, and for each frame that has its own session. */
  async open(session: Session): Promise<void> {
    session.on('Page.fileChooserOpened', ({ backendNodeId, mode }) => {
      if (this.isOpen || backendNodeId === undefined) return;
      this.isOpen = true;
      this.fill(session, backendNodeId, mode === 'selectMultiple')
        // The page may have been closed while the dialog was open.
        .catch(() => {})
        .finally(() => (this.isOpen = false));
    });
    await session.send('Page.setInterceptFileChooserDialog', { enabled: true });
  }

  private async fill(session: Session, backendNodeId: unknown, multiple: boolean): Promise<void> {
    const { node } = await session.send('DOM.describeNode', { backendNodeId });
    const { attributes = [] } = node as { attributes?: string[] };
    const valueOf = (name: string) => attributes[attributes.findIndex((one, at) => at % 2 === 0 && one === name) + 1];
    const directories = attributes.includes('webkitdirectory');
    const extensions = extensionsOf(valueOf('accept') ?? '');
    const files = await this.choose({
      files: !directories,
      directories,
      multiple: multiple && !directories,
      ...(extensions.length > 0 && { filters: [{ name: 'Accepted files', extensions }] }),
    });
    if (files.length > 0) await session.send('DOM.setFileInputFiles', { files, backendNodeId });
  }
}

/**
 * Returns the accepted file extensions; none if the field also accepts other types, which the dialog doesn't support.
 */
function extensionsOf(accept: string): string[] {
  const kinds = accept.split(',').map((kind) => kind.trim());
  return kinds.every((kind) => /^\.\w+$/.test(kind)) ? kinds.map((kind) => kind.slice(1)) : [];
}
