// A window that does nothing by itself. Tests raise its events and set its properties.
import type { AppWindow, Page } from '@/shell/contract';

type Listener = (details?: unknown) => void;

export function emits() {
  const listeners = new Map<string, Listener[]>();
  return {
    on: (event: string, listener: Listener) => void listeners.set(event, [...(listeners.get(event) ?? []), listener]),
    raise: (event: string, details?: unknown) => listeners.get(event)?.forEach((listener) => listener(details)),
  };
}

/** `answers` contains the fields that the code under test reads. Tests may change them at any time. */
export function fakeWindow<Answers extends object, PageAnswers extends object>(
  answers: Answers,
  pageAnswers: PageAnswers,
) {
  const page = Object.assign(pageAnswers, emits());
  const window = Object.assign(answers, emits(), { page });
  return window as typeof window & AppWindow & { page: Page };
}
