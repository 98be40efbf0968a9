// The report that is being written. It outlasts the page, which may be just what the report is about.
import { z } from 'zod';
import type { BugReportPrefill } from '@/ui/foundation/stores/uiStore';

const STORAGE_KEY = 'vexel-unsent-report';

const reportSchema = z.object({ message: z.string(), reportType: z.enum(['feedback', 'bug']) });

export function keepUnsentReport({ message, reportType }: BugReportPrefill): void {
  try {
    localStorage.setItem(STORAGE_KEY, JSON.stringify({ message, reportType }));
  } catch {
    // There is no room: it lasts as long as the page.
  }
}

export const forgetUnsentReport = (): void => localStorage.removeItem(STORAGE_KEY);

export function unsentReport(): BugReportPrefill | undefined {
  try {
    return reportSchema.parse(JSON.parse(localStorage.getItem(STORAGE_KEY) ?? ''));
  } catch {
    return undefined;
  }
}
