// Lets the user select the part of a screenshot that is sent.
import { useEffect, useRef, useState } from 'react';
import ReactCrop, { type PercentCrop } from 'react-image-crop';
import 'react-image-crop/dist/ReactCrop.css';
import { Button } from '@/ui/foundation/kit/Button';
import {
  DialogCloseButton,
  DialogDescription,
  DialogFooter,
  DialogHeader,
  DialogTitle,
} from '@/ui/foundation/kit/Dialog';
import { cropImage } from './windowScreenshot';

export type ScreenshotEditResult = { kind: 'full' } | { kind: 'cropped'; dataUrl: string; crop: PercentCrop };

interface ScreenshotEditorProps {
  /** The capture to edit. */
  src: string;
  initialCrop: PercentCrop | undefined;
  onConfirm(result: ScreenshotEditResult): void;
  onCancel(): void;
  onClose(): void;
}

export function ScreenshotEditor({ src, initialCrop, onConfirm, onCancel, onClose }: ScreenshotEditorProps) {
  const image = useRef<HTMLImageElement>(null);
  const [crop, setCrop] = useState(initialCrop);
  /** The last finished selection. It is empty while the first one is being drawn. */
  const [completed, setCompleted] = useState(initialCrop);
  const [failed, setFailed] = useState(false);
  const isSelected = completed !== undefined && completed.width > 0 && completed.height > 0;

  useEffect(() => {
    function clear(event: KeyboardEvent): void {
      if (event.key !== 'Escape') return;
      setCrop(undefined);
      setCompleted(undefined);
    }
    window.addEventListener('keydown', clear, true);
    return () => window.removeEventListener('keydown', clear, true);
  }, []);

  function confirmSelection(): void {
    if (!isSelected || !image.current) return;
    try {
      onConfirm({ kind: 'cropped', dataUrl: cropImage(image.current, completed), crop: completed });
    } catch (error) {
      console.warn('[bugReport] the screenshot could not be cropped:', error);
      setFailed(true);
    }
  }

  return (
    <>
      <DialogHeader>
        <DialogTitle>Select what to send</DialogTitle>
        <DialogDescription>
          Drag over the part of the window to keep. Everything outside the selection is removed.
        </DialogDescription>
        <DialogCloseButton onClose={onClose} />
      </DialogHeader>
      <div className="flex justify-center rounded-lg border bg-code p-3">
        <ReactCrop
          crop={crop}
          onChange={(_pixels, percent) => setCrop(percent)}
          onComplete={(_pixels, percent) => setCompleted(percent)}
          className="max-h-70"
        >
          <img ref={image} src={src} alt="Captured app window" draggable={false} />
        </ReactCrop>
      </div>
      {failed && (
        <p role="alert" className="text-sm text-destructive">
          Could not crop the screenshot. Use the full image instead.
        </p>
      )}
      <DialogFooter>
        <Button variant="ghost" onClick={onCancel}>
          Cancel
        </Button>
        <Button variant="outline" onClick={() => onConfirm({ kind: 'full' })}>
          Use full screenshot
        </Button>
        <Button disabled={!isSelected} onClick={confirmSelection}>
          Use selection
        </Button>
      </DialogFooter>
    </>
  );
}
