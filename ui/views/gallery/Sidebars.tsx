// What stands around a design: the bar of projects, and the sidebar with sessions in all their states.
import type { SessionMetaView } from '@/bridge/events';
import { DEFAULT_SESSION_BOARD_FIELDS } from '@/shared/types/session';
import { DesignModeSessionProvider } from '@/ui/foundation/session/modeSession';
import { DesignSessionSidebar } from '../sessions/DesignSessionSidebar';
import { Subheader } from '../projects/Subheader';
import { Section } from './layout';

/**
 * Later spreads win: the board defaults come first, then the fixed values, then the caller's
 * fields. The id is made from the title, "Pinned" giving "gallery-Pinned", so titles must differ.
 * Constant dates keep the data the same in every run.
 */
const session = (title: string, fields: Partial<SessionMetaView> = {}): SessionMetaView => ({
  ...DEFAULT_SESSION_BOARD_FIELDS,
  id: `gallery-${title}`,
  title,
  scope: 'design',
  projectId: '',
  permissionMode: 'default',
  baseRef: '',
  isWorktree: false,
  environment: { kind: 'local' },
  createdAt: '2026-01-01T00:00:00.000Z',
  updatedAt: '2026-01-01T00:00:00.000Z',
  ...fields,
});

/**
 * The titles describe the state that the fields set, so change both together. The two archived
 * sessions differ in their worktree.
 */
const SESSIONS = [
  session('Pinned', { pinned: true }),
  session('Waits for an answer', { needsInput: true }),
  session('To be reviewed', { status: 'review' }),
  session('A name that is far too long for the room it gets in a sidebar'),
  session(''),
  session('Put by', { archived: true }),
  session('Put by, in a worktree', { archived: true, isWorktree: true, cwd: '/' }),
];

/**
 * The sidebar gets its sessions as a prop, but is still wrapped in the session provider of design
 * mode. The fixed box gives it a height to fill.
 */
export const Sidebars = () => (
  <Section title="Design mode">
    <Subheader />
    <div className="h-96 w-64 overflow-hidden rounded-lg border">
      <DesignModeSessionProvider>
        <DesignSessionSidebar sessions={SESSIONS} />
      </DesignModeSessionProvider>
    </div>
  </Section>
);
