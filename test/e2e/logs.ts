// Collects the application's warnings and errors. A test without a deliberate failure must not cause any.
import path from 'node:path';
import type { Page } from 'playwright-core';
import type { LogRecord } from '@/main/core/logging';
import { readJsonLines } from '@/test/support/jsonLines';
import type { Application } from './application';

/** Watches the page's console from now on. Call the returned function for the lines so far. */
export function watchConsole(page: Page): () => string[] {
  const lines: string[] = [];
  page.on('pageerror', (error) => lines.push(`page error: ${error.message}`));
  page.on('console', (line) => {
    if (['warning', 'error'].includes(line.type())) lines.push(`page ${line.type()}: ${line.text()}`);
  });
  return () => lines;
}

/** Returns the warnings and errors of the main process, from all launches with this data folder. */
export const loggedProblems = ({ dataDir }: Pick<Application, 'dataDir'>): string[] =>
  readJsonLines<LogRecord>(path.join(dataDir, 'logs/main.log'))
    .filter(({ level }) => level === 'warn' || level === 'error')
    .map((record) => JSON.stringify(record));
