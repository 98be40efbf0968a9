// Replaces the form for a report if this build has no address for reports.
import type { Ref } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { CopyIconButton } from '@/ui/foundation/kit/CopyIconButton';
import { DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '@/ui/foundation/kit/Dialog';
import { FIELD } from '@/ui/foundation/kit/menuClasses';

interface CannotSendProps {
  /** What the user has already written, for example after "/bug". */
  message: string;
  messageRef: Ref<HTMLTextAreaElement>;
  onClose(): void;
}

export const CannotSend = ({ message, messageRef, onClose }: CannotSendProps) => (
  <>
    <DialogHeader>
      <DialogTitle>This version can't send feedback</DialogTitle>
      <DialogDescription>
        It was built without a feedback address. Please contact whoever provided it.
      </DialogDescription>
    </DialogHeader>
    {message && (
      <div className="relative">
        <textarea
          ref={messageRef}
          readOnly
          rows={5}
          aria-label="Your message"
          value={message}
          className={cn(FIELD, 'block h-auto resize-none py-1.5 pr-9')}
        />
        <CopyIconButton label="Copy your message" getText={() => message} className="absolute top-1 right-1" />
      </div>
    )}
    <DialogFooter>
      <Button onClick={onClose}>Close</Button>
    </DialogFooter>
  </>
);
