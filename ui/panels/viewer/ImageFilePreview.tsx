// Shows an image file. A large image is scaled down to fit the panel, and a small one keeps its size.
import { ImageOff } from 'lucide-react';
import { useState } from 'react';
import { MAX_PREVIEW_BYTES } from '@/shared/types/files';
import { fileBaseName } from '@/shared/utils/filePaths';
import { type FileReadState, useReadImage } from '@/ui/components/workspace/fileQueries';
import { PreviewUnavailableNotice, TruncatedFileNotice } from '@/ui/previews/notices';

interface ImageFilePreviewProps {
  cwd: string | null;
  filePath: string;
  inactive: boolean;
  /** The result of reading the file as text. */
  file: Pick<FileReadState, 'truncated' | 'size'>;
  onOpenExternal: () => void;
}

export function ImageFilePreview({ cwd, filePath, inactive, file, onOpenExternal }: ImageFilePreviewProps) {
  const { dataUrl, loading } = useReadImage(cwd, filePath, !inactive);
  const [broken, setBroken] = useState<string>();
  if (loading) return null;
  if (dataUrl && dataUrl !== broken) {
    return (
      <div className="flex h-full items-center justify-center p-4">
        <img
          src={dataUrl}
          alt={fileBaseName(filePath)}
          draggable={false}
          onError={() => setBroken(dataUrl)}
          className="checkerboard max-h-full max-w-full object-contain"
        />
      </div>
    );
  }
  if (file.truncated && file.size === 0) return <TruncatedFileNotice missing />;
  const isTooLarge = file.size > MAX_PREVIEW_BYTES;
  return (
    <PreviewUnavailableNotice
      icon={<ImageOff />}
      message={isTooLarge ? 'This image is too large to be previewed here.' : "This image can't be previewed here."}
      onOpenExternal={onOpenExternal}
    />
  );
}
