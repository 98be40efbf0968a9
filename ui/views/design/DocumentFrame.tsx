// Runs a document that the agent has written, isolated from the application.
import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { ARTIFACT_FRAME_PATH } from '@/shared/constants/schemes';
import { PaneNotice } from '@/ui/foundation/kit/PaneNotice';

/** Each object gets a new frame, in which its scripts start from the beginning. */
export interface FramedDocument {
  id: number;
  /** The file that contains the document. */
  path: string;
  text: string;
}

type ScrollPosition = readonly [x: number, y: number];

interface DocumentFrameProps {
  document: FramedDocument;
  /** Called when the user clicks a link to another file. */
  onLink(address: string): void;
}

/** To avoid flicker, the next document loads behind the current one and replaces it when it is ready. */
export function DocumentFrame({ document, onLink }: DocumentFrameProps) {
  const [shown, setShown] = useState<FramedDocument>();
  const [drawn, setDrawn] = useState(document);
  // Finish loading one document before starting the next, otherwise none would be seen while they change quickly.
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
            // The document on screen may report this again while the next one loads, but must not replace it.
            if (framed !== drawn) return;
            if (shown?.path !== framed.path) scroll.current = undefined;
            setShown(framed);
          }}
        />
      ))}
      {/* A frame is white until its document is drawn, so cover it. */}
      {!shown && <div className="absolute inset-0 bg-background" />}
    </div>
  );
}

/** How long to wait for a document. Some never finish loading, but have something to show by then. */
const MAX_LOAD_MS = 1000;

/** Scrolling sends one message per animation frame. Too many messages would freeze the whole window. */
const MAX_MESSAGES_PER_SECOND = 1000;

/** In a busy window, messages from a removed frame can still arrive this much later. */
const MAX_MESSAGE_DELAY_MS = 5000;

interface FrameProps extends DocumentFrameProps {
  /** Returns the scroll position of the previous version. */
  getScroll(): ScrollPosition | undefined;
  onScroll(position: ScrollPosition): void;
  onDrawn(): void;
}

function Frame({ document, onLink, getScroll, onScroll, onDrawn }: FrameProps) {
  const frame = useRef<HTMLIFrameElement>(null);
  const [isSent, setSent] = useState(false);
  const [isStopped, setStopped] = useState(false);
  const [isAwaitingAnswer, setAwaitingAnswer] = useState(false);
  const messageCount = useRef({ second: 0, count: 0 });
  const [startTime] = useState(() => performance.now());

  const handleMessage = useEffectEvent(({ source, data }: MessageEvent<unknown>) => {
    const own = frame.current?.contentWindow;
    if (!own || !isWithin(source, own)) return;
    const now = performance.now();
    // The message comes from a frame that no longer exists. Soon after the start, that frame was probably part of the
    // previous document.
    if (!source && now - startTime < MAX_MESSAGE_DELAY_MS) return;
    const second = Math.floor(now / 1000);
    messageCount.current = {
      second,
      count: messageCount.current.second === second ? messageCount.current.count + 1 : 1,
    };
    if (messageCount.current.count > MAX_MESSAGES_PER_SECOND) {
      // Render immediately: a normal update would have to wait for all queued messages.
      flushSync(() => setStopped(true));
      onDrawn();
      return;
    }
    // The document's own scripts can send anything.
    if (source !== own || typeof data !== 'object' || !data) return;
    const position = 'artifactScroll' in data && data.artifactScroll;
    if (isScrollPosition(position)) onScroll(position);
    if ('artifactLink' in data && typeof data.artifactLink === 'string') onLink(data.artifactLink);
    if ('artifactDrawn' in data) onDrawn();
    if ('artifactAnswers' in data) setAwaitingAnswer(false);
  });
  useEffect(() => {
    const listener = (event: MessageEvent<unknown>) => handleMessage(event);
    addEventListener('message', listener);
    return () => removeEventListener('message', listener);
  }, []);

  const stopWaiting = useEffectEvent(onDrawn);
  useEffect(() => {
    if (!isSent) return;
    const timer = setTimeout(() => stopWaiting(), MAX_LOAD_MS);
    return () => clearTimeout(timer);
  }, [isSent]);

  /**
   * Runs on every `load` event: when the empty frame has loaded, when the document in it has loaded (the message then
   * has no effect), and again if the document reloads itself.
   */
  function send() {
    // The frame is sandboxed, so it has no origin that could be named here.
    frame.current?.contentWindow?.postMessage({ artifactDocument: document.text, scroll: getScroll() }, '*');
    setSent(true);
    setAwaitingAnswer(true);
  }

  if (isStopped) return <Notice>This artifact was stopped because it slowed down the whole window.</Notice>;
  return (
    <>
      <iframe
        ref={frame}
        // Not `title`: its tooltip would cover each new version under the pointer.
        aria-label="Artifact preview"
        src={ARTIFACT_FRAME_PATH}
        sandbox="allow-scripts"
        // Prevents the document from taking the focus while the user is typing elsewhere.
        allow="focus-without-user-activation 'none'"
        onLoad={send}
        className="absolute inset-0 size-full bg-[white]"
      />
      {/* The document's scripts may have opened any address, even the application's own page. */}
      {isAwaitingAnswer && (
        <Notice>This artifact isn't responding, or it opened a page that can't be shown here.</Notice>
      )}
    </>
  );
}

/** Appears after a delay, because most documents answer immediately. */
const Notice = ({ children }: { children: string }) => (
  <PaneNotice isDelayed className="absolute inset-0 gap-1.5 bg-background [animation-delay:500ms]">
    <p>{children}</p>
    <p className="text-xs">Refresh to start it again.</p>
  </PaneNotice>
);

/**
 * Checks whether a message comes from the document or from a frame inside it. The source of a message from a removed
 * frame is unknown, so such messages count too.
 */
const isWithin = (source: MessageEventSource | null, frame: Window): boolean =>
  !source || source === frame || ('parent' in source && source.parent !== source && isWithin(source.parent, frame));

const isScrollPosition = (value: unknown): value is ScrollPosition =>
  Array.isArray(value) && value.length === 2 && value.every((part) => typeof part === 'number');
