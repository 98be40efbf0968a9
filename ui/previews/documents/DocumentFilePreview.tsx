// Shows a word-processing file, converted to Markdown.
import { useEffect, useState } from 'react';
import { isDocument } from '@/ui/components/workspace/fileKinds';
import { useReadBytes } from '@/ui/components/workspace/fileQueries';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';
import { MarkdownFilePreview } from '../markdown/MarkdownFilePreview';
import { DocumentUnavailableNotice } from '../notices';
import type { FilePreviewProps } from '../previewProps';
import { convertDocumentBase64 } from './convertDocument';

interface DocumentFilePreviewProps extends FilePreviewProps {
  /** Whether long lines wrap. */
  wrap: boolean;
}

/**
 * Replaces the data of pictures with short addresses, because a single photograph would exceed the length limit for
 * text.
 */
function setPicturesAside(markdown: string) {
  const pictures = new Map<string, string>();
  const content = markdown.replace(/(?<=\]\()data:[^)\s]+/g, (dataUrl) => {
    const placeholder = `data:image/${pictures.size}`;
    pictures.set(placeholder, dataUrl);
    return placeholder;
  });
  return { content, pictures };
}

export function DocumentFilePreview(props: DocumentFilePreviewProps) {
  const { cwd, filePath, inactive, mimeType, onOpenExternal, wrap } = props;
  const isConvertible = isDocument(filePath, mimeType);
  const { base64, loading } = useReadBytes('document', cwd, isConvertible ? filePath : null, !inactive);
  // The last result stays until the next one is ready.
  const [shown, setShown] = useState<ReturnType<typeof setPicturesAside> | 'failed'>();
  useEffect(() => {
    if (base64 === null) return;
    let isOld = false;
    void convertDocumentBase64(base64)
      .then(setPicturesAside)
      .catch((error: unknown) => {
        console.warn('[preview] document not converted:', error);
        return 'failed' as const;
      })
      .then((result) => !isOld && setShown(result));
    return () => {
      isOld = true;
    };
  }, [base64]);

  if (shown === 'failed' || (base64 === null && !loading)) {
    return <DocumentUnavailableNotice onOpenExternal={onOpenExternal} />;
  }
  if (!shown) return <PaneNotice isDelayed>Converting document…</PaneNotice>;
  return <MarkdownFilePreview {...shown} {...{ cwd, filePath, inactive, wrap }} />;
}
