import { expect, it } from 'vitest';
import { PageStream } from './pageStream';

it('leaves out no command of several, however often its output changes', async () => {
  const stream = new PageStream(() => {});
  const sent: string[] = [];
  const processed: (() => void)[] = [];
  stream.open((batch) => {
    for (const { value } of JSON.parse(batch) as { value: string }[]) sent.push(value.trim());
    return new Promise<void>((resolve) => void processed.push(resolve));
  });
  // A batch has room for two of these.
  const show = (command: string, line: number) =>
    stream.push('output', `${command} ${line}`.padEnd(100 * 1024), command);
  for (let line = 1; line <= 12; line += 1) {
    for (const command of ['build', 'lint', 'test', 'test']) show(command, line);
    processed.shift()?.();
    await Promise.resolve();
  }
  expect(sent.filter((output) => output.startsWith('test')).length).toBeGreaterThan(2);
});
