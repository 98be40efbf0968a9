// A file of the session in a tab of the work panel.
import { useState } from 'react';
import { FileViewer, type FileViewerProps } from './FileViewer';

/** Renders nothing until the user first opens the tab, because the code editor is large. */
export function FileTab(props: FileViewerProps) {
  const [hasShown, setHasShown] = useState(false);
  if (!props.inactive && !hasShown) setHasShown(true);
  return hasShown && <FileViewer {...props} />;
}
