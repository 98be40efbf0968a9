// What stands in the place of a file that cannot be shown.
import { ExternalLink, FileText } from 'lucide-react';
import type { ReactElement } from 'react';
import { Button } from '@/ui/foundation/kit/Button';

interface TruncatedFileNoticeProps {
  /** In bytes. */
  size?: number;
  missing?: boolean;
  testId?: string;
}

export const TruncatedFileNotice = ({ size, missing = false, testId }: TruncatedFileNoticeProps) => (
  <p
    data-testid={testId}
    className="grid h-full place-items-center px-6 py-4 text-center text-pretty text-muted-foreground"
  >
    {missing
      ? 'File not found — it may have been removed, or a link points at nothing'
      : `File preview unavailable${size === undefined ? '' : ` (${size} bytes)`}`}
  </p>
);

interface PreviewUnavailableNoticeProps {
  icon: ReactElement;
  message: string;
  onOpenExternal: () => void;
}

export const PreviewUnavailableNotice = ({ icon, message, onOpenExternal }: PreviewUnavailableNoticeProps) => (
  <div className="flex h-full flex-col items-center justify-center gap-3 px-6 py-4 text-center text-muted-foreground [&>.lucide]:size-6">
    {icon}
    <p className="text-pretty">{message}</p>
    <Button variant="outline" size="sm" onClick={onOpenExternal}>
      <ExternalLink />
      Open with default app
    </Button>
  </div>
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
