// Short notices at the bottom left of the window. `Snackbar` sets the position of all toasts: one that sets its own
// would be stacked separately and cover the others.
import { toast } from 'sonner';

export type NoticeLevel = 'info' | 'warn' | 'error';

const NOTICES = {
  info: { prefix: '', show: toast.info },
  warn: { prefix: 'Warning: ', show: toast.warning },
  error: { prefix: 'Error: ', show: toast.error },
};

const NOTICE_TEST_ID = 'notify-toast';

export function showToast(level: NoticeLevel, message: string): void {
  const { prefix, show } = NOTICES[level];
  const text = `${prefix}${message}`;
  show(text, {
    // A notice that repeats while it is still visible isn't stacked.
    id: text,
    // Long messages are shown for long enough to be read, but a list of files from git doesn't stay for minutes.
    duration: Math.min(Math.max(5000, text.length * 60), 30_000),
    closeButton: true,
    dismissible: true,
    testId: NOTICE_TEST_ID,
  });
}

/** Dismisses all notices that `showToast` has shown. */
export function dismissNotices(): void {
  for (const shown of toast.getToasts()) {
    if ('testId' in shown && shown.testId === NOTICE_TEST_ID) toast.dismiss(shown.id);
  }
}
