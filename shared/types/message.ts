// What a send carries and how it ended.
import type { FileAttachment } from './attachment';
import type { PermissionMode, SessionScope } from './session';

export interface MessageInput {
  text: string;
  attachments?: FileAttachment[];
  /** Nobody drew the user's message yet, so the page is told of it. */
  echoUserMessage?: boolean;
}

export interface SendContext {
  permissionMode: PermissionMode;
  modelId: string;
  /** Always empty from the page; the main process puts the resolved directory here. */
  cwd: string;
  scope: SessionScope;
  projectId?: string;
}

export type SendOutcome = 'delivered' | 'refused' | 'unsendable' | 'aborted';
