// What the commands print that the agent runs in terminals of its own, one text for each session.
import { create } from 'zustand';
import type { MainEvent } from '@/bridge/events';

/** The text's length at most, in characters; the oldest goes first. */
export const BYTE_CAP = 512 * 1024;

interface CodeTerminalState {
  buffers: Readonly<Record<string, string>>;
  applyEvent(event: MainEvent): void;
  clear(sessionId: string): void;
}

export const useCodeTerminalStore = create<CodeTerminalState>()((set) => ({
  buffers: {},
  applyEvent(event) {
    if (event.type !== 'terminalOutput' && event.type !== 'terminalExit') return;
    const { sessionId } = event;
    if (!sessionId) return;
    set(({ buffers }) => {
      const text = buffers[sessionId] ?? '';
      if (event.type === 'terminalOutput') return { buffers: { ...buffers, [sessionId]: (text + event.chunk).slice(-BYTE_CAP) } };
      const signal = event.signal ? ` signal ${event.signal}` : '';
      return { buffers: { ...buffers, [sessionId]: `${text}\n[process exited: code ${event.exitCode}${signal}]\n` } };
    });
  },
  clear: (sessionId) =>
    set((state) => {
      if (!(sessionId in state.buffers)) return state;
      const { [sessionId]: _cleared, ...buffers } = state.buffers;
      return { buffers };
    }),
}));
