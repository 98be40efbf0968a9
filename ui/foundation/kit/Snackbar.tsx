import { CircleCheck, CircleX, Info, TriangleAlert, X } from 'lucide-react';
import { Toaster, type ToasterProps } from 'sonner';
import { useUiStore } from '../uiStore';

/** The place where every toast of the window is shown: once, in the application's screen. */
export function Snackbar(props: ToasterProps) {
  const theme = useUiStore((state) => state.resolvedTheme);
  return (
    <Toaster
      theme={theme}
      position="bottom-left"
      offset={16}
      gap={8}
      icons={{ success: <CircleCheck />, info: <Info />, warning: <TriangleAlert />, error: <CircleX />, close: <X /> }}
      {...props}
    />
  );
}
