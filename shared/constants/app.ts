// Names, texts and identifiers that both sides use.

/** The application's name in messages, notifications and error pages. */
export const APP_NAME = 'Vexel Tavrin';

/** In automated runs, the page's URL contains this parameter; see `isDevBuild` in the page. */
export const E2E_QUERY_PARAM = 'e2e';
export const E2E_QUERY_VALUE = '1';

/** The agent's resource that remembers facts from the user's chats. */
export const MEMORY_RESOURCE_ID = 'extensions.memory';

/** Reason of an unprompted turn that begins because a background task has finished. */
export const BACKGROUND_TASK_COMPLETE_REASON = 'background-task-complete';
/** Reason of an unprompted turn that continues the session's last turn after reconnecting to its workspace. */
export const TURN_CONTINUED_REASON = 'turn-continued';

// Attributes that mark elements of the page for the context menu, the session search, the timeline and the file viewer.

/** On every message row of a conversation. The value is the message's id. */
export const MESSAGE_ROW_ATTR = 'data-message-row';
/** Inside a message row, marks the element whose text is copied. Without it, the whole row is copied. */
export const COPY_ROOT_ATTR = 'data-copy-root';
/** Marks a control that is part of a sentence, so that copying keeps its text. */
export const COPY_TEXT_ATTR = 'data-copy-text';
/** Marks a region whose selected text can be sent to the chat. The value names the region. */
export const COPY_TO_CHAT_ATTR = 'data-copy-to-chat';
/** The conversation's scroll container. */
export const CHAT_SCROLLER_ATTR = 'data-chat-scroller';
/** Marks the rows that the timeline's prompt rail links to. */
export const PROMPT_ANCHOR_ATTR = 'data-prompt-anchor';
