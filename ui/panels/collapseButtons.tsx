// The buttons that collapse and expand the work panel.
import { PanelRightClose, PanelRightOpen } from 'lucide-react';
import { useEffect, useRef, type ReactElement } from 'react';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { swapToggle } from '@/ui/foundation/kit/swapToggle';
import { useWorkPanelStore } from '@/ui/foundation/panel/workPanelStores';

interface CollapseButtonProps {
  sessionId: string;
}

/**
 * Whether the next button should take the focus. The pressed button has disappeared, and the other one belongs to the
 * panel's code, which is loaded when the panel first opens.
 */
let isAwaited = false;

function ToggleButton({ sessionId, label, icon }: CollapseButtonProps & { label: string; icon: ReactElement }) {
  const button = useRef<HTMLButtonElement>(null);
  useEffect(() => {
    if (isAwaited && document.activeElement === document.body) button.current?.focus({ preventScroll: true });
    isAwaited = false;
  }, []);
  const toggleCollapsed = useWorkPanelStore((state) => state.toggleCollapsed);
  return (
    <IconButton
      ref={button}
      label={label}
      icon={icon}
      data-work-panel-toggle=""
      onClick={(event) => {
        swapToggle(event, 'data-work-panel-toggle', () => toggleCollapsed(sessionId));
        isAwaited = document.activeElement === document.body;
      }}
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
