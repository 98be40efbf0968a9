// Reports which function has kept the page busy for a long time. The debugger would tell more, but it would have to pause
// the page, and the browser discards the keys and clicks that wait for a paused page.
import type { CodePosition } from '../contract';
import type { Port } from './port';

const LONG_MS = 1000;

/** The browser's report about a slow frame, which TypeScript doesn't know yet. */
interface LongAnimationFrame extends PerformanceEntry {
  scripts: { duration: number; sourceFunctionName: string; sourceURL: string; sourceCharPosition: number }[];
}

async function report(
  port: Port,
  { sourceFunctionName, sourceURL, sourceCharPosition }: LongAnimationFrame['scripts'][0],
) {
  const source = sourceURL && (await (await fetch(sourceURL)).text());
  const linesBefore = source.slice(0, sourceCharPosition).split('\n');
  const position: CodePosition = {
    functionName: sourceFunctionName,
    url: sourceURL,
    line: linesBefore.length,
    column: linesBefore.at(-1)!.length + 1,
  };
  port.send('#long-script', position);
}

export function reportLongScripts(port: Port): void {
  new PerformanceObserver((list) => {
    const scripts = (list.getEntries() as LongAnimationFrame[]).flatMap((frame) => frame.scripts);
    for (const script of scripts) if (script.duration >= LONG_MS) void report(port, script);
  }).observe({ type: 'long-animation-frame' });
}
