// Runs a document that the agent has written, shut off from the application.
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { ARTIFACT_FRAME_PATH } from '@/shared/constants/schemes';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';

/** Each object gets a frame of its own, with its scripts started anew. */
export interface FramedDocument {
  id: number;
  /** The file that it is a version of. */
  path: string;
  text: string;
}

type ScrollPosition = readonly [x: number, y: number];

interface DocumentFrameProps {
  document: FramedDocument;
  /** The user has clicked on a link to another file. */
  onLink(address: string): void;
}

/** The next document is drawn behind the one on screen, which goes when it stands: nothing flashes in between. */
export function DocumentFrame({ document, onLink }: DocumentFrameProps) {
  const [shown, setShown] = useState<FramedDocument>();
  const [drawn, setDrawn] = useState(document);
  // One after the other: documents that come fast would never be seen.
  if (drawn === shown && drawn !== document) setDrawn(document);
  const scroll = useRef<ScrollPosition>(undefined);
  const frames = shown && shown !== drawn ? [drawn, shown] : [drawn];
  return (
    <div className="relative h-full">
      {frames.map((framed) => (
        <Frame
          key={framed.id}
          document={framed}
          onLink={onLink}
          getScroll={() => (shown?.path === framed.path ? scroll.current : undefined)}
          onScroll={(position) => {
            if (framed === shown) scroll.current = position;
          }}
          onDrawn={() => {
            // The document on screen may report this again, and must not replace the next one.
            if (framed !== drawn) return;
            if (shown?.path !== framed.path) scroll.current = undefined;
            setShown(framed);
          }}
        />
      ))}
      {/* Before there is anything to see, a frame is white. */}
      {!shown && <div className="absolute inset-0 bg-background" />}
    </div>
  );
}

/** A document may load for ever; by then there is something to see. */
const MAX_LOAD_MS = 1000;

/** Scrolling takes one for each picture on the screen. A flood of them would stop the whole window. */
const MAX_MESSAGES_PER_SECOND = 1000;

/** In a busy window, messages from a removed frame can still arrive this much later. */
const MAX_MESSAGE_DELAY_MS = 5000;

interface FrameProps extends DocumentFrameProps {
  /** Where the user was in the version before. */
  getScroll(): ScrollPosition | undefined;
  onScroll(position: ScrollPosition): void;
  onDrawn(): void;
}

function Frame({ document, onLink, getScroll, onScroll, onDrawn }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [isSent, setSent] = useState(false);
  const [isStopped, setStopped] = useState(false);
  const [isAsked, setAsked] = useState(false);
  const heard = useRef({ second: 0, count: 0 });
  const [startTime] = useState(() => performance.now());

  const hear = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const own = frame.current?.contentWindow;
    if (!own || !isWithin(source, own)) return;
    const now = performance.now();
    // At first, a removed frame is more likely to have been part of the previous document.
    if (!source && now - startTime < MAX_MESSAGE_DELAY_MS) return;
    const second = Math.floor(now / 1000);
    heard.current = { second, count: heard.current.second === second ? heard.current.count + 1 : 1 };
    if (heard.current.count > MAX_MESSAGES_PER_SECOND) {
      // At once: drawing waits for its turn behind the messages.
      flushSync(() => setStopped(true));
      onDrawn();
      return;
    }
    // Anything may come from the document's own scripts.
    if (source !== own || typeof data !== 'object' || !data) return;
    const position = 'artifactScroll' in data && data.artifactScroll;
    if (isScrollPosition(position)) onScroll(position);
    if ('artifactLink' in data && typeof data.artifactLink === 'string') onLink(data.artifactLink);
    if ('artifactDrawn' in data) onDrawn();
    if ('artifactAnswers' in data) setAsked(false);
  });
  useEffect(() => {
    const listener = (event: MessageEvent<unknown>) => hear(event);
    addEventListener('message', listener);
    return () => removeEventListener('message', listener);
  }, []);

  const stopWaiting = useEffectEvent(onDrawn);
  useEffect(() => {
    if (!isSent) return;
    const timer = setTimeout(() => stopWaiting(), MAX_LOAD_MS);
    return () => clearTimeout(timer);
  }, [isSent]);

  /** Again when the document reloads itself, and for nothing when it has just loaded. */
  function send() {
    // Its origin has no name that could be given.
    frame.current?.contentWindow?.postMessage({ artifactDocument: document.text, scroll: getScroll() }, '*');
    setSent(true);
    setAsked(true);
  }

  if (isStopped) return <Notice>This artifact was stopped, as it kept the whole window busy.</Notice>;
  return (
    <>
      <iframe
        ref={frame}
        title="Artifact preview"
        src={ARTIFACT_FRAME_PATH}
        sandbox="allow-scripts"
        // What the user is typing elsewhere must not end up in it.
        allow="focus-without-user-activation 'none'"
        onLoad={send}
        className="absolute inset-0 size-full bg-[white]"
      />
      {/* Its scripts may have led it anywhere, even to the application's own page. */}
      {isAsked && <Notice>This artifact is busy, or has gone to an address that can't be shown here.</Notice>}
    </>
  );
}

/** A moment later, as most answer at once. */
const Notice = ({ children }: { children: string }) => (
  <PaneNotice isLoading className="absolute inset-0 gap-1.5 bg-background [animation-delay:500ms]">
    <p>{children}</p>
    <p className="text-xs">Refresh starts it anew.</p>
  </PaneNotice>
);

/** A document may hold frames, which reach the window too. Of one that has gone, nobody knows where it was. */
const isWithin = (source: MessageEventSource | null, frame: Window): boolean =>
  !source || source === frame || ('parent' in source && source.parent !== source && isWithin(source.parent, frame));

const isScrollPosition = (value: unknown): value is ScrollPosition =>
  Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'number');
