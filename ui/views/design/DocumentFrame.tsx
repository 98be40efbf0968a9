// Runs a document that the agent has written, shut off from the application.
import { useCallback, useEffect, useRef, useState } from 'react';
import { cn } from '@/ui/foundation/kit/cn';

/** Each object gets a frame of its own, with its scripts started anew. */
export interface FramedDocument {
  id: number;
  text: string;
}

/** A document may load for ever; by then there is something to see. */
const MAX_LOAD_MS = 1000;

interface DocumentFrameProps {
  document: FramedDocument;
}

/** The next document is drawn behind the one on screen, which goes when it stands: nothing flashes in between. */
export function DocumentFrame({ document }: DocumentFrameProps) {
  const [shown, setShown] = useState<FramedDocument>();
  const [drawn, setDrawn] = useState(document);
  // One after the other: documents that come fast would never be seen.
  if (drawn === shown && drawn !== document) setDrawn(document);
  const frames = shown && shown !== drawn ? [drawn, shown] : [drawn];
  return (
    <div className="relative h-full">
      {frames.map((framed) => (
        <Frame key={framed.id} document={framed} isAlone={framed === drawn && !shown} onDrawn={setShown} />
      ))}
    </div>
  );
}

interface FrameProps extends DocumentFrameProps {
  /** There is nothing to see until it is drawn. */
  isAlone: boolean;
  onDrawn: (document: FramedDocument) => void;
}

function Frame({ document, isAlone, onDrawn }: FrameProps) {
  const isSent = useRef(false);
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  const finish = useCallback(() => {
    clearTimeout(timer.current);
    onDrawn(document);
  }, [document, onDrawn]);
  return (
    <iframe
      title="Artifact preview"
      src="/artifact-frame.html"
      sandbox="allow-scripts"
      onLoad={({ currentTarget }) => {
        // First the frame itself has loaded, then the document in it.
        if (isSent.current) return finish();
        isSent.current = true;
        // Its origin has no name that could be given.
        currentTarget.contentWindow?.postMessage({ artifactDocument: document.text }, '*');
        timer.current = setTimeout(finish, MAX_LOAD_MS);
      }}
      className={cn('absolute inset-0 size-full bg-white', isAlone && 'opacity-0')}
    />
  );
}
