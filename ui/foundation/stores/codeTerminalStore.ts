// The output of commands that the agent runs in its own terminals, as one string per session.
import { create } from 'zustand';
import type { MainEventOf } from '@/bridge/events';
import { changesOf, withoutKeys } from './storeUpdates';

/** The maximum length of the text, in characters. The oldest output is dropped first. */
export const BYTE_CAP = 512 * 1024;

interface CodeTerminalState {
  buffers: Readonly<Record<string, string>>;
  applyEvent(event: MainEventOf<'terminalOutput' | 'terminalExit'>): void;
  clear(sessionId: string): void;
}

const exitLine = ({ exitCode, signal }: MainEventOf<'terminalExit'>): string =>
  `\n[process exited: code ${exitCode}${signal ? ` signal ${signal}` : ''}]\n`;

export const useCodeTerminalStore = create<CodeTerminalState>()((set) => ({
  buffers: {},
  applyEvent(event) {
    const { sessionId } = event;
    if (!sessionId) return;
    set(({ buffers }) => {
      const text = buffers[sessionId] ?? '';
      const next = event.type === 'terminalOutput' ? (text + event.chunk).slice(-BYTE_CAP) : text + exitLine(event);
      return { buffers: { ...buffers, [sessionId]: next } };
    });
  },
  clear: (sessionId) => set((state) => changesOf(state, { buffers: withoutKeys(state.buffers, [sessionId]) })),
}));
