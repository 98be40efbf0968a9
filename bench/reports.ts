// Measures the cost of crash reports and usage counts, compared with a run that sends neither.
import { startIngest } from '@/test/doubles/ingest/start';
import { bestOf, inTemporaryFolder, type Measurement } from './measurement';
import { send, timeFlood } from './streaming';
import { type Opened, withNewApplication } from './windows';

type Work = (opened: Opened) => Promise<number>;

function compareReporting(name: string, runs: number, work: Work): Promise<Measurement> {
  return inTemporaryFolder(async (dir) => {
    const ingest = await startIngest(dir);
    try {
      const times = await bestOf(
        runs,
        () => withNewApplication(work, ingest.env),
        () => withNewApplication(work),
      );
      return { name, unit: 'ms', ...times, aim: { ratio: 1.1 }, note: 'baseline: reporting nothing' };
    } finally {
      await ingest.stop();
    }
  });
}

export const benchReportingStart = (): Promise<Measurement> =>
  compareReporting('start to first painted content, reporting', 4, async ({ paintedAfter }) => paintedAfter);

export const benchReportingFlood = (): Promise<Measurement> =>
  compareReporting('100,000 tokens at full speed, reporting', 3, ({ page }) =>
    timeFlood(page, (text) => send(page, text)),
  );
