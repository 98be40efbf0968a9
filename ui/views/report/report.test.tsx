import { act, cleanup, fireEvent, render, screen } from '@testing-library/react';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { VexelApi } from '@/bridge/operations';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { useUiStore } from '@/ui/foundation/stores/uiStore';
import type { Feedback } from '@/ui/foundation/telemetry/feedback';
import { BugReportDialog } from './BugReportDialog';
import { loadRedactedSessionLogs } from './submitBugReport';

const service = vi.hoisted(() => ({ send: vi.fn<(feedback: Feedback) => Promise<void>>() }));
vi.mock('@/ui/foundation/telemetry/feedback', () => ({ sendFeedback: service.send }));

const bytes = (text: string) => new TextEncoder().encode(text);
const PNG = `data:image/png;base64,${btoa('png')}`;

beforeEach(() => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  service.send.mockReset().mockResolvedValue();
  const answer = (data: unknown) => vi.fn(async () => ({ ok: true, data }));
  globalThis.vexel = {
    getTelemetrySettings: answer({ crashReports: true, analytics: null }),
    readSessionJson: answer('{"id":"s1","title":"secret"}'),
    readHarnessSessionJsonl: answer(null),
    readLogDirFiles: answer([
      { filename: 'acp.jsonl', data: bytes('{}') },
      { filename: 'main.log', data: bytes('line') },
    ]),
    captureWindowScreenshot: answer({ main: PNG, contentSize: { width: 1, height: 1 }, browserViews: [] }),
    getUserProfile: answer({ id: 'k', email: 'kim@quay.example', name: 'Kim' }),
    getAppVersion: answer('1.2.3'),
  } as unknown as VexelApi;
  useChatStore.setState({ activeSessionId: 's1' });
});
afterEach(() => {
  cleanup();
  act(() => useUiStore.getState().setBugReportOpen(false));
});

function Host() {
  const { bugReportOpen, bugReportPrefill, setBugReportOpen } = useUiStore();
  return (
    <BugReportDialog
      open={bugReportOpen}
      onOpenChange={setBugReportOpen}
      initialMessage={bugReportPrefill?.message}
      initialReportType={bugReportPrefill?.reportType}
    />
  );
}

/** The dialog first asks whether reports can be sent. */
const mount = () => act(async () => void render(<Host />));
const report = (message?: string) =>
  act(async () =>
    useUiStore.getState().openBugReport(message === undefined ? undefined : { message, reportType: 'bug' }),
  );
const field = () => screen.getByRole<HTMLTextAreaElement>('textbox');
const write = (text: string) => fireEvent.change(field(), { target: { value: text } });
const click = (name: string | RegExp) => act(async () => void fireEvent.click(screen.getByRole('button', { name })));

async function addScreenshot() {
  await click('Add screenshot');
  expect(screen.queryByRole('dialog')).toBeNull();
  // Wait until the editor has been loaded.
  await screen.findByText('Select what to send');
  await click('Use full screenshot');
}

it('keeps text and screenshot until the report is received', async () => {
  await mount();
  await report('it froze');
  await addScreenshot();
  expect(field().value).toBe('it froze');
  service.send.mockRejectedValueOnce(new Error('500'));
  await click('Send report');
  screen.getByText('Failed to send the report. Please try again.');
  fireEvent.keyDown(field(), { key: 'Escape' });
  fireEvent.click(screen.getByRole('checkbox'));
  await click('Send report');
  screen.getByText('Your report has been received.');

  const [[first], [second]] = service.send.mock.calls as [[Feedback], [Feedback]];
  expect(first).toMatchObject({
    message: 'it froze',
    tags: { sessionId: 's1', sessionLogsIncluded: true },
  });
  expect(first.attachments.map(({ filename, contentType }) => [filename, contentType])).toEqual([
    ['s1.json', 'application/json'],
    ['acp.jsonl', 'application/jsonl'],
    ['main.log', 'text/plain'],
    ['screenshot.png', 'image/png'],
  ]);
  expect(first.attachments[0]!.data).not.toContain('secret');
  expect(new TextDecoder().decode(first.attachments[3]!.data as Uint8Array)).toBe('png');
  expect(second.tags).toEqual({ sessionId: 's1', sessionLogsIncluded: false });
  expect(second.attachments.map(({ filename }) => filename)).toEqual(['acp.jsonl', 'main.log', 'screenshot.png']);

  await click('Close');
  await report();
  expect(field().value).toBe('');
  expect(screen.queryByRole('img')).toBeNull();
});

it('redacts a long log completely, in pieces', async () => {
  const lines = Array.from({ length: 2000 }, (_, id) => JSON.stringify({ id, text: 'secret '.repeat(100) }));
  const data = bytes(`${lines.join('\n')}\n`);
  vi.mocked(globalThis.vexel.readHarnessSessionJsonl).mockResolvedValue({ ok: true, data });
  const log = (await loadRedactedSessionLogs())!.find(({ filename }) => filename === 's1.jsonl')!;
  expect(log.data.split('\n')).toEqual(lines.map((_, id) => JSON.stringify({ id, text: '<redacted>' })));
});

it('keeps everything that is written while a report is being sent', async () => {
  await mount();
  await report('first');
  let received = () => {};
  service.send.mockReturnValueOnce(new Promise((resolve) => (received = resolve)));
  await click('Send report');
  await click('Close');
  await report();
  expect(field().value).toBe('first');
  await click('Close');
  await report('second');
  expect(field().value).toBe('first\n\nsecond');
  await act(async () => received());
  screen.getByText('Your report has been received.');
  await click('Close');
  expect(field().value).toBe('first\n\nsecond');
});

it('opens with the text it is given, not with the text from before it was closed', async () => {
  await mount();
  await report();
  write('half a thought');
  await click('Close');
  await report();
  expect(field().value).toBe('');
  expect(screen.getByRole('button', { name: 'Send feedback' })).toHaveProperty('disabled', true);
  write('  ');
  fireEvent.submit(field().form!);
  expect(service.send).not.toHaveBeenCalled();
});

it('says so if the window can’t be captured, and keeps the text', async () => {
  vi.mocked(globalThis.vexel.captureWindowScreenshot).mockResolvedValue({ ok: true, data: null });
  await mount();
  await report('it froze');
  await click('Add screenshot');
  await screen.findByText('Could not capture the window. Try again.');
  expect(field().value).toBe('it froze');
});

it.each([
  [2000, 'x'.repeat(2000)],
  [2001, `${'x'.repeat(2000)}\n… 1 more characters`],
])('previews a session file of %i characters', async (length, shown) => {
  const raw = JSON.stringify({ id: '' }, null, 2);
  const data = JSON.stringify({ id: 'x'.repeat(length - raw.length) });
  vi.mocked(globalThis.vexel.readSessionJson).mockResolvedValue({ ok: true, data });
  await mount();
  await report();
  await screen.findByText(/^One file listing every step/);
  await click('Session file #1');
  const text = document.querySelector('pre')!.textContent;
  expect(text.length).toBe(shown.length);
  expect(text.slice(2000)).toBe(shown.slice(2000));
});
