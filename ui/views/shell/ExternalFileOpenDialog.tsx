// Asks what the operating system should do with a file or folder that the window can't show itself.
import { ExternalLink, FolderOpen } from 'lucide-react';
import { useState } from 'react';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { fileBaseName } from '@/shared/utils/filePaths';
import { Button } from '@/ui/foundation/kit/Button';
import {
  Dialog,
  DialogCloseButton,
  DialogContent,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { MiddleEllipsisText } from '@/ui/foundation/kit/MiddleEllipsisText';
import { openWithSystem, revealInFileManager, revealInFileManagerLabel } from '@/ui/foundation/kit/shellActions';
import { useExternalFileOpenStore } from '@/ui/foundation/stores/externalFileOpenStore';

export function ExternalFileOpenDialog() {
  const pendingPath = useExternalFileOpenStore((state) => state.pendingPath);
  const kind = useExternalFileOpenStore((state) => state.pendingKind);
  const { clear, consumeFocusTarget } = useExternalFileOpenStore.getState();
  // Keep showing the path while the dialog closes.
  const [path, setPath] = useState('');
  if (pendingPath && pendingPath !== path) setPath(pendingPath);
  const shownPath = showInvisibleCharacters(path);
  // Take the name from the original path: the escaped one contains additional backslashes.
  const name = showInvisibleCharacters(fileBaseName(path));

  /** Closes the dialog without waiting for the system. */
  const answer = (act: (path: string) => Promise<void>) => () => {
    if (!pendingPath) return;
    clear();
    void act(pendingPath);
  };
  const restoreFocus = (event: Event) => {
    const { focusTarget } = useExternalFileOpenStore.getState();
    if (!focusTarget) return;
    event.preventDefault();
    focusTarget.focus();
    consumeFocusTarget();
  };

  return (
    <Dialog open={pendingPath !== null} onOpenChange={(open) => open || clear()}>
      <DialogContent onCloseAutoFocus={restoreFocus}>
        <DialogHeader>
          <DialogTitle className="flex min-w-0" title={name}>
            <MiddleEllipsisText text={path ? `Open ${name}` : 'Open file'} />
          </DialogTitle>
          <DialogDescription>Choose an action for this {kind === 'dir' ? 'folder' : 'file'}:</DialogDescription>
          <DialogCloseButton onClose={clear} />
        </DialogHeader>
        <p className="rounded-md bg-code px-3 py-2 font-mono text-xs wrap-anywhere select-text">{shownPath}</p>
        <DialogFooter>
          <Button variant="outline" onClick={answer(revealInFileManager)}>
            <FolderOpen />
            {revealInFileManagerLabel()}
          </Button>
          {kind === 'file' && (
            <Button onClick={answer(openWithSystem)}>
              <ExternalLink />
              Open
            </Button>
          )}
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
