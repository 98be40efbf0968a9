// Shows all toasts of the window. The application's root screen renders it once; `theme.css` contains its styles.
import { CircleCheck, CircleX, Info, TriangleAlert, X } from 'lucide-react';
import { createPortal } from 'react-dom';
import { Toaster, type ToasterProps } from 'sonner';
import { useUiStore } from '../stores/uiStore';

/** Leaves the bottom of the sidebar accessible. */
const OFFSET = { left: 8, right: 8, bottom: 46 };

export function Snackbar(props: ToasterProps) {
  const theme = useUiStore((state) => state.resolvedTheme);
  // Rendered outside the page's root like dialogs, so that a notice appears above the dialog that caused it.
  return createPortal(
    <Toaster
      // Orca can focus this area although a dialog is open. The dialog would take the focus back, and Enter would press its
      // button. The notices themselves keep their keyboard support.
      ref={(area) => area?.removeAttribute('tabindex')}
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
