// The application's own URL schemes, and the addresses made with them.
export const APP_SCHEME = 'vexel';
export const APP_HOST = 'app';
export const APP_PAGE_URL = `${APP_SCHEME}://${APP_HOST}/index.html`;

/**
 * A page of the application's own origin that shows what a design session made, in a frame with the sandbox
 * "allow-scripts" alone. `ui/views/design/DocumentFrame.tsx` gives it its document.
 */
export const ARTIFACT_FRAME_PATH = '/artifact-frame.html';

/** Serves stored attachment bytes by blob id. */
export const ATTACHMENT_SCHEME = 'attachment';

/** Serves files below a session's working directory to the embedded browser. */
export const VEXEL_FILE_SCHEME = 'vexel-file';
export const URL_HOST = 'local';

/** The address of a file, given by its "/"-separated path below the session's working directory. */
export const buildVexelFileUrl = (sessionId: string, relPath: string): string =>
  `${VEXEL_FILE_SCHEME}://${URL_HOST}/${[sessionId, ...relPath.split('/')].map(encodeURIComponent).join('/')}`;
