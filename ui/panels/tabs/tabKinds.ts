// The icon for each kind of tab, and the message of an empty panel.
import { FileDiff, FileText, Globe, SquareTerminal, type LucideIcon } from 'lucide-react';
import type { WorkTabKind } from '@/ui/foundation/panel/workTabs';
import type { TerminalTarget } from '../terminal/terminalLifecycle';

export const TAB_ICONS: Record<WorkTabKind, LucideIcon> = {
  changes: FileDiff,
  file: FileText,
  terminal: SquareTerminal,
  'remote-terminal': SquareTerminal,
  browser: Globe,
};

export const terminalTargetForKind = (kind: WorkTabKind): TerminalTarget =>
  kind === 'remote-terminal' ? 'remote' : 'local';

export function workTabEmptyMessage(filesExplorer: boolean, availableInstanceKinds: readonly WorkTabKind[]): string {
  if (!filesExplorer) return 'No tabs open.';
  const kinds = availableInstanceKinds.filter((kind) => kind !== 'remote-terminal');
  const menu = kinds.length > 0 ? `, or the + menu for a ${kinds.join(' or ')}` : '';
  return `No tabs open. Use Files to pick one${menu}.`;
}
