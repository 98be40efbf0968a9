// @vitest-environment happy-dom
// What the page's client hands to the main process, and when a report counts as received.
import { gunzipSync } from 'node:zlib';
import { captureException } from '@sentry/browser';
import { parseEnvelope } from '@sentry/core';
import { beforeAll, expect, it } from 'vitest';
import { deliverFeedback, setUser, startCrashClient } from './crashClient';

/** What arrived since the last `answer`, and the statuses that it still gets. */
let feedback: Uint8Array[] = [];
let answers: number[] = [];
const answer = (...statuses: number[]) => {
  feedback = [];
  answers = statuses;
};

/** Takes every other report, such as that of the page's start, which comes at any moment. */
async function service(envelope: Uint8Array): Promise<number> {
  const isCompressed = envelope[0] === 0x1f;
  if (!Buffer.from(isCompressed ? gunzipSync(envelope) : envelope).includes('"type":"feedback"')) return 200;
  feedback.push(envelope);
  return answers.shift()!;
}

beforeAll(() =>
  startCrashClient({
    earlyRecords: [],
    consoleLevels: [],
    beforeSend: (event) => event,
    maxValueLength: 1000,
    send: service,
  }),
);

const REPORT = {
  message: 'It froze',
  tags: { sessionId: 's1', sessionLogsIncluded: false },
};
const ATTACHMENTS = [
  { filename: 'main.log', data: 'line\n', contentType: 'text/plain' },
  { filename: 'screenshot.png', data: new Uint8Array([137, 80, 0, 255]), contentType: 'image/png' },
];

it('confirms feedback that the service has taken, with its attachments in order', async () => {
  answer(200);
  setUser({ id: 'robin', username: 'Robin Vale ' });
  await deliverFeedback(REPORT, ATTACHMENTS);
  const [, [report, ...attachments]] = parseEnvelope(feedback[0]!);
  expect(report).toMatchObject([
    { type: 'feedback' },
    { contexts: { feedback: { message: 'It froze', name: 'Robin Vale' } }, tags: REPORT.tags },
  ]);
  expect(attachments).toMatchObject([
    [{ filename: 'main.log' }, new TextEncoder().encode('line\n')],
    [{ filename: 'screenshot.png' }, new Uint8Array([137, 80, 0, 255])],
  ]);
});

it('hands long logs over compressed', async () => {
  answer(200);
  await deliverFeedback(REPORT, [{ filename: 'main.log', data: 'line\n'.repeat(1e6), contentType: 'text/plain' }]);
  const envelope = feedback[0]!;
  expect(envelope.length).toBeLessThan(100_000);
  expect(gunzipSync(envelope).toString()).toContain('line\nline\n');
});

it.each([500, 429, 413, 0])('rejects feedback that was answered with %i, and takes it again', async (status) => {
  answer(status, 200);
  await expect(deliverFeedback(REPORT, ATTACHMENTS)).rejects.toThrow(String(status));
  await deliverFeedback(REPORT, ATTACHMENTS);
});

it('rejects feedback when only another report was taken', async () => {
  answer(500);
  const sending = deliverFeedback(REPORT, ATTACHMENTS);
  captureException(new Error('Another'));
  await expect(sending).rejects.toThrow('500');
});
