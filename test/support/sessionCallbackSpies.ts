// Creates spies for everything that the agent's client reports about a session.
import { vi } from 'vitest';
import type { SessionCallbacks } from '@/main/sessionProvider/types';

export function sessionCallbackSpies() {
  return {
    onSessionTitle: vi.fn(),
    onAvailableCommands: vi.fn(),
    onConfigOptionUpdate: vi.fn(),
    onUsageUpdate: vi.fn(),
    onTodosUpdate: vi.fn(),
    onSubagentUpdate: vi.fn(),
    onSubagentNotification: vi.fn(),
    onSubagentDisconnected: vi.fn(),
    onElicitation: vi.fn(),
    onElicitationCancelled: vi.fn(),
    onPermissionRequestsCancelled: vi.fn(),
    isWaitingSteer: vi.fn(() => false),
    onExtNotification: vi.fn(),
    onCliStatus: vi.fn(),
    onReadiness: vi.fn(),
    onConnectionLost: vi.fn(),
  } satisfies SessionCallbacks;
}
