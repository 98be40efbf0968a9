// A one-time notice above the model menu: the application now selects the model itself.
import { X } from 'lucide-react';
import type { RefObject } from 'react';
import { isAutoModel } from '@/shared/constants/models';
import { Button } from '@/ui/foundation/kit/Button';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { useUiState } from '@/ui/foundation/useUiState';
import type { RichEditorHandle } from './editor/RichEditor';

export function useAutoModelTooltipOverlay(model: string, editorRef: RefObject<RichEditorHandle | null>) {
  const { value: isDismissed, loading, setValue } = useUiState('codeAutoModelTooltipDismissed');
  if (loading || isDismissed || !isAutoModel(model)) return undefined;
  const dismiss = () => {
    setValue(true);
    // The button disappears with the card.
    editorRef.current?.focus();
  };
  return <AutoModelTooltipCard onDismiss={dismiss} />;
}

const AutoModelTooltipCard = ({ onDismiss }: { onDismiss(): void }) => (
  <div className="flex flex-col gap-1 p-2 text-sm">
    <div className="flex items-start justify-between gap-2">
      <h3 className="pt-0.5 font-medium">Vexel now handles model selection for you</h3>
      <IconButton label="Dismiss" icon={<X />} size="sm" withTooltip={false} onClick={onDismiss} />
    </div>
    <p className="text-muted-foreground">
      Auto-model is the default, it picks the best model for your tasks automatically.
    </p>
    <Button size="sm" onClick={onDismiss} className="mt-2 w-full">
      Got it
    </Button>
  </div>
);
