// Measures how long the page needs to compare the largest files that it diffs line by line.
import { plainLineDiff } from '@/test/support/plainLineDiff';
import { diffTextsToFileModel, MAX_LCS_LINES } from '@/ui/components/diff/lineDiff';
import { bestOf, type Measurement, timed } from './measurement';

export async function benchLineDiff(): Promise<Measurement> {
  const lines = Array.from({ length: MAX_LCS_LINES }, (_, index) => `  const value${index} = compute(${index});`);
  const oldText = lines.join('\n');
  const newText = lines.with(2, 'near the start').with(-3, 'near the end').join('\n');
  const times = await bestOf(
    5,
    () => timed(() => diffTextsToFileModel('a.ts', oldText, newText)),
    () => timed(() => plainLineDiff(oldText.split('\n'), newText.split('\n'))),
  );
  return { name: 'the line diff of two texts of 4,000 lines', unit: 'ms', ...times, aim: { ratio: 0.3 } };
}
