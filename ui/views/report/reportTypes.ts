// The two types of report. They differ in the wording of the dialog, not in what is sent.
import { z } from 'zod';
import type { BugReportPrefill } from '@/ui/foundation/stores/uiStore';

export type ReportType = BugReportPrefill['reportType'];

/** The stored draft survives a reload, because the report may be about a problem with the page itself. */
export const UNSENT_REPORT_KEY = 'vexel-unsent-report';
export const reportDraftSchema = z.object({
  message: z.string(),
  reportType: z.enum(['feedback', 'bug']),
  includeLogs: z.boolean(),
});
export type ReportDraft = z.infer<typeof reportDraftSchema>;

export const REPORT_TYPE_OPTIONS: readonly { id: ReportType; label: string }[] = [
  { id: 'feedback', label: 'Feedback' },
  { id: 'bug', label: 'Bug' },
];

export const REPORT_TYPE_COPY = {
  feedback: {
    title: 'Send feedback',
    description: 'Your feedback goes to the Vexel team.',
    placeholder: "What's on your mind? Ideas, feature requests, or things that felt off — all welcome.",
    send: 'Send feedback',
    success: 'Your feedback has been received.',
  },
  bug: {
    title: 'Report a bug',
    description: 'Your report goes to the Vexel team.',
    placeholder: 'What happened, and what did you expect to happen?',
    send: 'Send report',
    success: 'Your report has been received.',
  },
} satisfies Record<ReportType, object>;
