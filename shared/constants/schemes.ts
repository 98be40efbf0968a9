// The application's own URL schemes, and the addresses made with them.
export const APP_SCHEME = 'vexel';
export const APP_HOST = 'app';
export const APP_PAGE_URL = `${APP_SCHEME}://${APP_HOST}/index.html`;

/**
 * A page on the application's own origin that shows the files of a design session, in a frame with only the sandbox
 * permission "allow-scripts". `ui/views/design/DocumentFrame.tsx` passes the document to it.
 */
export const ARTIFACT_FRAME_PATH = '/artifact-frame.html';

/** Serves stored attachment bytes by blob id. */
export const ATTACHMENT_SCHEME = 'attachment';

/** Serves files in a session's working directory to the embedded browser. */
export const VEXEL_FILE_SCHEME = 'vexel-file';
export const URL_HOST = 'local';

/** The URL of a file. `relPath` is relative to the session's working directory and separated by "/". */
export const buildVexelFileUrl = (sessionId: string, relPath: string): string =>
  `${VEXEL_FILE_SCHEME}://${URL_HOST}/${[sessionId, ...relPath.split('/')].map(encodeURIComponent).join('/')}`;
