// @vitest-environment happy-dom
// What the page's client passes to the main process, and when a report counts as received.
import { gunzipSync } from 'node:zlib';
import { captureException } from '@sentry/browser';
import { parseEnvelope } from '@sentry/core';
import { beforeAll, expect, it } from 'vitest';
import { deliverFeedback, setUser, startCrashClient } from './crashClient';

/** The feedback received since the last call of `answer`, and the statuses for the next reports. */
let feedback: Uint8Array[] = [];
let answers: number[] = [];
const answer = (...statuses: number[]) => {
  feedback = [];
  answers = statuses;
};

/** Accepts all other reports, such as the one about the page's startup, which may arrive at any time. */
async function service(envelope: Uint8Array): Promise<number> {
  // Gzip data starts with the byte 0x1f, whereas an uncompressed envelope starts with the brace of
  // its JSON header. The client compresses from 256 KiB, so both forms arrive here.
  const isCompressed = envelope[0] === 0x1f;
  if (!Buffer.from(isCompressed ? gunzipSync(envelope) : envelope).includes('"type":"feedback"')) return 200;
  feedback.push(envelope);
  // Each feedback takes the next status from the list, so a test must prepare one for every
  // delivery it makes.
  return answers.shift()!;
}

// The client is started once for all tests, so state such as the user set in the first test
// remains for the later ones.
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
/**
 * The byte 255 never occurs in UTF-8 text, so the image would arrive changed if it were treated as
 * a string on the way.
 */
const ATTACHMENTS = [
  { filename: 'main.log', data: 'line\n', contentType: 'text/plain' },
  { filename: 'screenshot.png', data: new Uint8Array([137, 80, 0, 255]), contentType: 'image/png' },
];

it('confirms feedback that the service has accepted, with its attachments in order', async () => {
  answer(200);
  // The space at the end is deliberate: deliverFeedback trims the name, and the report is expected
  // to contain "Robin Vale".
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

it('compresses long logs', async () => {
  answer(200);
  // This makes 5,000,000 bytes, far above the limit for compression, and the repeated line shrinks
  // to well under 100,000.
  await deliverFeedback(REPORT, [{ filename: 'main.log', data: 'line\n'.repeat(1e6), contentType: 'text/plain' }]);
  const envelope = feedback[0]!;
  expect(envelope.length).toBeLessThan(100_000);
  expect(gunzipSync(envelope).toString()).toContain('line\nline\n');
});

// Zero is no HTTP status but is also outside 200 to 299. After a 429 the second delivery must
// still go out, because the client's transport keeps no limits of its own.
it.each([500, 429, 413, 0])('rejects if the service answers %i, and can send the feedback again', async (status) => {
  answer(status, 200);
  await expect(deliverFeedback(REPORT, ATTACHMENTS)).rejects.toThrow(String(status));
  await deliverFeedback(REPORT, ATTACHMENTS);
});

it('rejects if the service accepted only another report', async () => {
  answer(500);
  const sending = deliverFeedback(REPORT, ATTACHMENTS);
  // This report is answered with 200 and also triggers afterSendEvent while the feedback is
  // pending. Only the comparison of event ids keeps it from confirming the feedback.
  captureException(new Error('Another'));
  await expect(sending).rejects.toThrow('500');
});
