// The place where every toast of the window is shown: once, in the application's screen. `theme.css` has its look.
import { CircleCheck, CircleX, Info, TriangleAlert, X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { Toaster, type ToasterProps } from 'sonner';
import { useUiStore } from '../stores/uiStore';

/** Above the foot of the sidebar, which stays in reach. */
const OFFSET = { left: 8, right: 8, bottom: 46 };

export function Snackbar(props: ToasterProps) {
  const theme = useUiStore((state) => state.resolvedTheme);
  // Beside the page's root, as dialogs are: a notice about what happens in a dialog must lie above it.
  return createPortal(
    <Toaster
      theme={theme}
      position="bottom-left"
      offset={OFFSET}
      mobileOffset={OFFSET}
      gap={8}
      expand
      closeButton
      icons={{ success: <CircleCheck />, info: <Info />, warning: <TriangleAlert />, error: <CircleX />, close: <X /> }}
      {...props}
    />,
    document.body,
  );
}
