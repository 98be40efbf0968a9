// The buttons that move the embedded view through its history, and reload it.
import { ArrowLeft, ArrowRight, RotateCw, X } from 'lucide-react';
import { ipc } from '@/ui/foundation/ipc';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { focusWebPage } from '@/ui/foundation/kit/returnFocus';

interface BrowserNavButtonsProps {
  canGoBack: boolean;
  canGoForward: boolean;
  isLoading: boolean;
}

export const BrowserNavButtons = ({ canGoBack, canGoForward, isLoading }: BrowserNavButtonsProps) => (
  <div
    className="flex shrink-0"
    // With the keyboard, the button keeps the focus.
    onMouseDown={(event) => {
      event.preventDefault();
      focusWebPage();
    }}
  >
    <IconButton
      label="Back"
      icon={<ArrowLeft />}
      size="sm"
      disabled={!canGoBack}
      onClick={() => void ipc.browserGoBack()}
    />
    <IconButton
      label="Forward"
      icon={<ArrowRight />}
      size="sm"
      disabled={!canGoForward}
      onClick={() => void ipc.browserGoForward()}
    />
    {/* A single button, so that it keeps the focus when it changes. */}
    <IconButton
      label={isLoading ? 'Stop' : 'Reload'}
      icon={isLoading ? <X /> : <RotateCw />}
      size="sm"
      onClick={() => void (isLoading ? ipc.browserStop() : ipc.browserReload())}
    />
  </div>
);
