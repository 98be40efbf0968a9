// Sends the user's feedback through the crash-report client.
import { crashClient } from './crashReporting';

export interface FeedbackAttachment {
  filename: string;
  data: string | Uint8Array;
  contentType: string;
}

export interface Feedback {
  message: string;
  tags?: Record<string, string | boolean>;
  attachments: FeedbackAttachment[];
}

/**
 * Resolves when the service has confirmed this report, and rejects otherwise, so that the user is never thanked for
 * lost feedback.
 */
export async function sendFeedback({ attachments, ...feedback }: Feedback): Promise<void> {
  const client = await crashClient();
  if (!client) throw new Error('The crash-report client could not be loaded.');
  await client.deliverFeedback(feedback, attachments);
}
