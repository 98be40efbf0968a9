// The picture that goes with a report: taken while the dialog is hidden, cut in the editor, then attached or given up.
import { useState } from 'react';
import type { PercentCrop } from 'react-image-crop';
import { withoutWords } from '@/ui/foundation/errorMessage';
import type { ScreenshotEditResult } from './ScreenshotEditor';
import { captureWindowScreenshot } from './windowScreenshot';

/** Until the dialog has faded and an embedded view stands in its place again. */
const HIDING_MS = 400;

export const loadScreenshotEditor = () => import('./ScreenshotEditor');

interface ReportScreenshot {
  /** As captured. */
  raw?: string;
  /** What will be sent: the capture, or a part of it. */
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
        console.warn('[bugReport] the window could not be captured:', withoutWords(error));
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
