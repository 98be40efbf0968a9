// Names, texts and identifiers that both halves use.

/** The application's name in messages, notifications and error pages. */
export const APP_NAME = 'Vexel Tavrin';

/** The page's address carries this parameter in automated runs; see `isDevBuild` of the page. */
export const E2E_QUERY_PARAM = 'e2e';
export const E2E_QUERY_VALUE = '1';

/** The harness's resource that remembers facts from the user's chats. */
export const MEMORY_RESOURCE_ID = 'extensions.memory';

/** The reason of a background run that a finished background task caused. */
export const BACKGROUND_TASK_COMPLETE_REASON = 'background-task-complete';
/** Of a run that is the session's last turn, which goes on over a new link to its workspace. */
export const TURN_CONTINUED_REASON = 'turn-continued';

// Attributes of the page's elements by which the window's context menu, the session search, the timeline and the
// file viewer find their way around in it.

/** Every message row of a conversation; the value is the message's id. */
export const MESSAGE_ROW_ATTR = 'data-message-row';
/** Inside a message row, the element whose text is copied; the whole row when none has it. */
export const COPY_ROOT_ATTR = 'data-copy-root';
/** Marks a control that is a word of its sentence: a copy keeps its text. */
export const COPY_TEXT_ATTR = 'data-copy-text';
/** A region whose selected text can be sent to the chat; the value names the region. */
export const COPY_TO_CHAT_ATTR = 'data-copy-to-chat';
/** The conversation's scroll container. */
export const CHAT_SCROLLER_ATTR = 'data-chat-scroller';
/** The rows that the timeline's prompt rail leads to. */
export const PROMPT_ANCHOR_ATTR = 'data-prompt-anchor';
