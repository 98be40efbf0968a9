// The simulated machine of a workspace: a separate home folder in which real programs run.
import { mkdirSync } from 'node:fs';
import path from 'node:path';
import { workspacesDir } from './shared';

export function homeOf(workspaceId: string): string {
  const home = path.join(workspacesDir(), 'homes', workspaceId);
  mkdirSync(home, { recursive: true });
  return home;
}

export const environmentOf = (workspaceId: string): Record<string, string> => ({
  PATH: process.env.PATH ?? '/usr/bin:/bin',
  HOME: homeOf(workspaceId),
  SHELL: '/bin/sh',
  USER: 'developer',
  LANG: 'C.UTF-8',
});
