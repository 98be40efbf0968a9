// The state that the doubles of the web API and of the workspaces share, through files in the folder VEXEL_WORKSPACES:
// the address of the workspaces, their tokens, and which of them were woken.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { changeJson, readJson } from '../harness/accountFile';

interface SharedState {
  /** The workspace that each token gives access to. */
  tokens?: Record<string, string>;
  woken?: string[];
}

export const workspacesDir = (): string => process.env.VEXEL_WORKSPACES ?? path.resolve('.demo/workspaces');
const originFile = () => path.join(workspacesDir(), 'origin');
const stateFile = () => path.join(workspacesDir(), 'doors.json');

export const readSharedState = (): SharedState => readJson(stateFile());

export function announceOrigin(origin: string): void {
  mkdirSync(workspacesDir(), { recursive: true });
  writeFileSync(originFile(), origin);
}

/** One program serves all workspaces, each under its id. */
export function addressOf(workspaceId: string): string {
  let origin = 'http://127.0.0.1:9';
  try {
    origin = readFileSync(originFile(), 'utf8');
  } catch {
    // No workspaces were started, so nothing responds at this address.
  }
  return `${origin}/${workspaceId}`;
}

export function issueWorkspaceToken(workspaceId: string): string {
  const token = `workspace-token-${randomUUID()}`;
  changeJson(stateFile(), { tokens: { ...readSharedState().tokens, [token]: workspaceId } });
  return token;
}

export interface Workspace {
  id: string;
  description?: string;
  status: string;
}

const WORKSPACES: readonly Workspace[] = [
  { id: 'harbour', description: 'Harbour', status: 'ACTIVE' },
  { id: 'lighthouse', description: 'Lighthouse', status: 'SUSPENDED' },
  { id: 'dry-dock', status: 'FAILED' },
];

/** The user's workspaces in their current state. */
export function workspaces(): Workspace[] {
  const { woken = [] } = readSharedState();
  return WORKSPACES.map((one) => (woken.includes(one.id) ? { ...one, status: 'ACTIVE' } : one));
}

export const wake = (workspaceId: string): void =>
  changeJson(stateFile(), { woken: [...(readSharedState().woken ?? []), workspaceId] });
