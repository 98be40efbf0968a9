// What the double of the web API and that of the workspaces tell each other, through files in the folder that
// VEXEL_WORKSPACES names: where the workspaces lie, which tokens open them, and which were woken.
import { randomUUID } from 'node:crypto';
import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { changeJson, readJson } from '../harness/accountFile';

interface Doors {
  /** By token, the workspace that it opens. */
  tokens?: Record<string, string>;
  woken?: string[];
}

export const workspacesDir = (): string => process.env.VEXEL_WORKSPACES ?? path.resolve('.demo/workspaces');
const originFile = () => path.join(workspacesDir(), 'origin');
const doorsFile = () => path.join(workspacesDir(), 'doors.json');

export const readDoors = (): Doors => readJson(doorsFile());

export function announceOrigin(origin: string): void {
  mkdirSync(workspacesDir(), { recursive: true });
  writeFileSync(originFile(), origin);
}

/** All workspaces are served by one program, each below its id. */
export function addressOf(workspaceId: string): string {
  let origin = 'http://127.0.0.1:9';
  try {
    origin = readFileSync(originFile(), 'utf8');
  } catch {
    // None was started, so nobody answers there.
  }
  return `${origin}/${workspaceId}`;
}

export function handOutWorkspaceToken(workspaceId: string): string {
  const token = `workspace-token-${randomUUID()}`;
  changeJson(doorsFile(), { tokens: { ...readDoors().tokens, [token]: workspaceId } });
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

/** Those of the user, as they are now. */
export function workspaces(): Workspace[] {
  const { woken = [] } = readDoors();
  return WORKSPACES.map((one) => (woken.includes(one.id) ? { ...one, status: 'ACTIVE' } : one));
}

export const wake = (workspaceId: string): void =>
  changeJson(doorsFile(), { woken: [...(readDoors().woken ?? []), workspaceId] });
