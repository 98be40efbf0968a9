// Fold the work panel away and bring it back.
import { PanelRightClose, PanelRightOpen } from 'lucide-react';
import type { ReactElement } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { swapToggle } from '@/ui/foundation/kit/swapToggle';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

interface CollapseButtonProps {
  sessionId: string;
}

function ToggleButton({ sessionId, label, icon }: CollapseButtonProps & { label: string; icon: ReactElement }) {
  const toggleCollapsed = useWorkPanelStore((state) => state.toggleCollapsed);
  return (
    <IconButton
      label={label}
      icon={icon}
      data-work-panel-toggle=""
      onClick={(event) => swapToggle(event, 'data-work-panel-toggle', () => toggleCollapsed(sessionId))}
      className="size-7 p-0"
    />
  );
}

export const WorkPanelCollapseButton = (props: CollapseButtonProps) => (
  <ToggleButton {...props} label="Collapse work panel" icon={<PanelRightClose />} />
);
export const WorkPanelExpandButton = (props: CollapseButtonProps) => (
  <ToggleButton {...props} label="Expand work panel" icon={<PanelRightOpen />} />
);
