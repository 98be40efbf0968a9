// Asks before logging out, and stays until that has succeeded or the user has read why it has not.
import { APP_NAME } from '@/shared/constants/app';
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

interface LogoutDialogProps {
  open: boolean;
  loggingOut: boolean;
  error: string | undefined;
  onConfirm: () => void;
  onClose: () => void;
}

export const LogoutDialog = ({ open, loggingOut, error, onConfirm, onClose }: LogoutDialogProps) => (
  <Dialog open={open} onOpenChange={() => !loggingOut && onClose()}>
    <DialogContent>
      <DialogHeader>
        <DialogTitle>Log out of Vexel?</DialogTitle>
        <DialogDescription>
          This clears your Vexel credentials for every Vexel surface on this machine: {APP_NAME}, the command-line agent
          in your terminal and the editor extension.
        </DialogDescription>
      </DialogHeader>
      {error && (
        <p role="alert" className="max-h-24 overflow-y-auto wrap-anywhere text-destructive">
          {error}
        </p>
      )}
      <DialogFooter>
        <Button variant="outline" disabled={loggingOut} onClick={onClose}>
          Cancel
        </Button>
        <Button variant="destructive" disabled={loggingOut} onClick={onConfirm}>
          {loggingOut ? 'Logging out…' : 'Log out'}
        </Button>
      </DialogFooter>
      {!loggingOut && <DialogCloseButton onClose={onClose} />}
    </DialogContent>
  </Dialog>
);
