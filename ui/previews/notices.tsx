// The notices that are shown instead of a file that can't be previewed.
import { ExternalLink, FileText } from 'lucide-react';
import type { ReactElement } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';

interface TruncatedFileNoticeProps {
  /** In bytes. */
  size?: number;
  missing?: boolean;
  testId?: string;
}

export const TruncatedFileNotice = ({ size, missing = false, testId }: TruncatedFileNoticeProps) => (
  <PaneNotice data-testid={testId}>
    {missing
      ? 'File not found — it may have been removed, or a link points at nothing'
      : `File preview unavailable${size === undefined ? '' : ` (${size} bytes)`}`}
  </PaneNotice>
);

interface PreviewUnavailableNoticeProps {
  icon: ReactElement;
  message: string;
  onOpenExternal: () => void;
}

export const PreviewUnavailableNotice = ({ icon, message, onOpenExternal }: PreviewUnavailableNoticeProps) => (
  <PaneNotice>
    {icon}
    {message}
    <Button variant="outline" size="sm" onClick={onOpenExternal}>
      <ExternalLink />
      Open with default app
    </Button>
  </PaneNotice>
);

export const DocumentUnavailableNotice = ({
  onOpenExternal,
}: Pick<PreviewUnavailableNoticeProps, 'onOpenExternal'>) => (
  <PreviewUnavailableNotice
    icon={<FileText />}
    message="This document can't be previewed here."
    onOpenExternal={onOpenExternal}
  />
);
