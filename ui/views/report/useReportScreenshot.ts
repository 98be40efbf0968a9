// The screenshot for a report. It is captured while the dialog is hidden, cropped in the editor, and attached.
import { useState } from 'react';
import type { PercentCrop } from 'react-image-crop';
import { loggableError } from '@/ui/foundation/errorMessage';
import type { ScreenshotEditResult } from './ScreenshotEditor';
import { captureWindowScreenshot } from './windowScreenshot';

/** How long it takes until the dialog has faded out and the embedded views are visible again. */
const HIDING_MS = 400;

export const loadScreenshotEditor = () => import('./ScreenshotEditor');

interface ReportScreenshot {
  /** The original capture. */
  raw?: string;
  /** The image that will be sent: the whole capture or a part of it. */
  attached?: string;
  lastCrop?: PercentCrop;
  stage: 'idle' | 'capturing' | 'editing';
  captureFailed?: boolean;
}

const NONE: ReportScreenshot = { stage: 'idle' };

export function useReportScreenshot() {
  const [screenshot, setScreenshot] = useState(NONE);
  const { raw, stage } = screenshot;
  return {
    ...screenshot,
    async capture(): Promise<void> {
      if (stage === 'capturing') return;
      setScreenshot({ stage: 'capturing' });
      await new Promise((resolve) => setTimeout(resolve, HIDING_MS));
      try {
        const [captured] = await Promise.all([captureWindowScreenshot(), loadScreenshotEditor()]);
        setScreenshot({ stage: 'editing', raw: captured });
      } catch (error) {
        console.warn('[bugReport] the window could not be captured:', loggableError(error));
        setScreenshot({ stage: 'idle', captureFailed: true });
      }
    },
    edit: () => setScreenshot({ ...screenshot, stage: 'editing' }),
    cancelEdit: () => setScreenshot({ ...screenshot, stage: 'idle' }),
    confirmEdit: (result: ScreenshotEditResult) =>
      setScreenshot(
        result.kind === 'full'
          ? { stage: 'idle', raw, attached: raw }
          : { stage: 'idle', raw, attached: result.dataUrl, lastCrop: result.crop },
      ),
    discard: () => setScreenshot(NONE),
  };
}
