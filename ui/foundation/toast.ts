// Short notices at the bottom left of the window, where `Snackbar` draws every toast. Toasts name no position of their
// own: those that do are stacked apart from the rest and lie over them.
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
    // What is told again while it still shows is not stacked.
    id: text,
    // A long one stays as long as it takes to read it.
    duration: Math.max(5000, text.length * 60),
    closeButton: true,
    dismissible: true,
    testId: NOTICE_TEST_ID,
  });
}

/** Takes back the notices that nobody can have read yet or needs any more. */
export function dismissNotices(): void {
  for (const shown of toast.getToasts()) {
    if ('testId' in shown && shown.testId === NOTICE_TEST_ID) toast.dismiss(shown.id);
  }
}
