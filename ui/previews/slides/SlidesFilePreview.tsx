// A slide deck, slide below slide or one at a time.
import { Presentation } from 'lucide-react';
import { PreviewUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';

export const SlidesFilePreview = ({ onOpenExternal }: FilePreviewProps) => (
  <PreviewUnavailableNotice
    icon={<Presentation />}
    message="This slide deck can't be previewed here."
    onOpenExternal={onOpenExternal}
  />
);
