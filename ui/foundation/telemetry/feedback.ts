// What the user writes to the makers. It goes the way of the crash reports.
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

/** Ends when the service has confirmed this very report, and rejects when it has not: nobody is thanked for nothing. */
export async function sendFeedback({ attachments, ...feedback }: Feedback): Promise<void> {
  const client = await crashClient();
  if (!client) throw new Error('This build has no address for feedback.');
  await client.deliverFeedback(feedback, attachments);
}
