// Asks for confirmation before logging out. The dialog stays open until the logout succeeds, and shows why it failed.
import { APP_NAME } from '@/shared/constants/app';
import { ConfirmContent } from '@/ui/foundation/kit/ConfirmDialog';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';

interface LogoutDialogProps {
  open: boolean;
  loggingOut: boolean;
  error: string | undefined;
  onConfirm: () => void;
  onClose: () => void;
}

export const LogoutDialog = ({ open, loggingOut, error, onConfirm, onClose }: LogoutDialogProps) => (
  <Dialog open={open} onOpenChange={() => !loggingOut && onClose()}>
    <DialogContent className="max-w-104">
      <ConfirmContent
        title="Log out of Vexel?"
        description={
          <>
            This clears your Vexel credentials on this computer for {APP_NAME}, the command-line agent in your terminal
            and the editor extension.
          </>
        }
        confirmLabel="Log out"
        busyLabel="Logging out…"
        confirmVariant="destructive"
        isBusy={loggingOut}
        canClose={!loggingOut}
        onConfirm={onConfirm}
        onCancel={onClose}
      >
        {error && (
          <p role="alert" className="max-h-24 overflow-y-auto wrap-anywhere text-destructive">
            {error}
          </p>
        )}
      </ConfirmContent>
    </DialogContent>
  </Dialog>
);
