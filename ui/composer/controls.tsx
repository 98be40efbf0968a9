// The row below a composer's text, with the options for the prompt on the left and the buttons on the right.
import { ArrowUp, Plus, Square } from 'lucide-react';
import { memo, useEffect, useRef, useState, type ReactNode } from 'react';
import type { ComposerAction, ComposerGestureBinding } from '@/shared/constants/preferences';
import type { ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import type { SessionScope, SessionUsage } from '@/shared/types/session';
import { cn } from '@/ui/foundation/kit/cn';
import { IconButton } from '@/ui/foundation/kit/IconButton';
import { MOD_ENTER_LABELS } from '@/ui/foundation/kit/platform';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import type { ModelTurnPair } from '@/ui/foundation/stores/sessionConfigStore';
import { ContextGauge, type ContextCompaction } from './ContextGauge';
import { ModelSelector } from './selectors/ModelSelector';
import { PermissionModeSelector } from './selectors/PermissionModeSelector';

/** The toolbar options that the composer's host sets. */
export interface ToolbarOptions {
  scope: SessionScope;
  sessionId?: string;
  disabled?: boolean;
  /** The model menu is shown if this is set. */
  model?: string;
  models?: readonly ModelInfo[];
  modelTurnPair?: ModelTurnPair;
  isModelTurnPending?: boolean;
  onModelChange?(modelId: string): void;
  onModelThinkingChange?(modelId: string, level: string): void;
  /** An announcement above the model menu. */
  modelSelectorOverlay?: ReactNode;
  /** The menu of permission modes is shown if this is set. */
  permissionMode?: string;
  permissionModes?: readonly PermissionModeInfo[];
  onPermissionModeChange?(modeId: string): void;
  /** The model and the permission mode can't be changed. */
  areSettingsFixed?: boolean;
  contextUsage?: SessionUsage;
  contextCompaction?: ContextCompaction;
  showContextGauge?: boolean;
}

interface ComposerToolbarProps extends ToolbarOptions {
  onFiles(files: File[]): void;
}

/** Memoised, so that it doesn't render again while the user types. */
export const ComposerToolbar = memo(function ComposerToolbar(props: ComposerToolbarProps) {
  const { scope, sessionId, disabled, onFiles, model, permissionMode, contextUsage, showContextGauge } = props;
  const picker = useRef<HTMLInputElement>(null);
  useEffect(() => {
    const input = picker.current!;
    // React would miss the files if this composer is replaced while the user is choosing them.
    input.onchange = () => {
      onFiles([...(input.files ?? [])]);
      // Allows the same file to be chosen again.
      input.value = '';
    };
  }, [onFiles]);
  const [isModelMenuOpen, setModelMenuOpen] = useState(false);
  const [isPermissionMenuOpen, setPermissionMenuOpen] = useState(false);
  return (
    <div className="flex min-w-0 flex-1 items-center gap-0.5 @max-3xs:basis-full @max-3xs:flex-wrap">
      <IconButton
        label="Attach files"
        icon={<Plus />}
        disabled={disabled}
        onClick={() => picker.current?.click()}
        className="size-7 p-0"
      />
      <input ref={picker} type="file" multiple hidden disabled={disabled} />
      {permissionMode !== undefined && (
        <PermissionModeSelector
          value={permissionMode}
          sessionId={sessionId}
          permissionModes={props.permissionModes}
          onChange={props.onPermissionModeChange}
          open={isPermissionMenuOpen}
          onOpenChange={setPermissionMenuOpen}
          disabled={disabled || props.areSettingsFixed}
        />
      )}
      {model !== undefined && (
        <div className="relative flex min-w-0">
          {/* The tooltip isn't around the menu. Otherwise the menu would be recreated when the announcement disappears,
              and would lose the focus. */}
          <Tooltip
            content={props.modelSelectorOverlay}
            contentAriaLabel="Auto-model announcement"
            open
            arrow
            contentClassName="z-40 w-86 max-w-[calc(100vw-2rem)]"
          >
            <span aria-hidden className="pointer-events-none absolute inset-0" />
          </Tooltip>
          <ModelSelector
            scope={scope}
            sessionId={sessionId}
            value={model}
            models={props.models}
            modelTurnPair={props.modelTurnPair}
            isModelTurnPending={props.isModelTurnPending}
            onChange={props.onModelChange}
            onThinkingChange={props.onModelThinkingChange}
            open={isModelMenuOpen}
            onOpenChange={setModelMenuOpen}
            disabled={disabled || props.areSettingsFixed}
          />
        </div>
      )}
      {showContextGauge && <ContextGauge usage={contextUsage} compaction={props.contextCompaction} />}
    </div>
  );
});

const ACTION_HINTS: Readonly<Record<ComposerAction, string>> = { queue: 'to queue', steer: 'to steer' };

interface ComposerKeyboardHintProps {
  canSteer: boolean;
  keyBinding: ComposerGestureBinding;
}

export function ComposerKeyboardHint({ canSteer, keyBinding }: ComposerKeyboardHintProps) {
  const { primaryAction, secondaryAction, modifierKey } = keyBinding;
  return (
    <span className="mr-1.5 hidden shrink-0 text-xs text-muted-foreground @2xl:block">
      {canSteer
        ? `Enter ${ACTION_HINTS[primaryAction]} · ${MOD_ENTER_LABELS[modifierKey]} ${ACTION_HINTS[secondaryAction]}`
        : 'Enter to queue'}
    </span>
  );
}

const ROUND = 'grid size-7.5 shrink-0 place-items-center rounded-full transition-colors';

interface ComposerSendButtonProps {
  isStreaming: boolean;
  /** The prompt will be queued. */
  queues: boolean;
  disabled: boolean;
  /** The prompt can be sent once its files have been stored. */
  isWaiting: boolean;
  onAbort?(): void;
  onSubmit?(): void;
}

/** Memoised, so that it doesn't render again while the user types. */
export const ComposerSendButton = memo(function ComposerSendButton(props: ComposerSendButtonProps) {
  const { isStreaming, queues, disabled, isWaiting, onAbort, onSubmit } = props;
  const label = queues ? 'Queue message' : 'Send message';
  return (
    <div className="flex items-center gap-1.5">
      {isStreaming && (
        <button
          type="button"
          aria-label="Stop generating"
          onClick={onAbort}
          className={cn(ROUND, 'border border-border-emphasis text-foreground hover:bg-hover active:bg-selected')}
        >
          <Square className="size-2.5 fill-current" />
        </button>
      )}
      <Tooltip content={`${label} (Enter)`} open={queues ? undefined : false}>
        <button
          type="button"
          aria-label={label}
          disabled={disabled}
          onClick={onSubmit}
          className={cn(
            ROUND,
            'relative bg-foreground text-background hover:bg-foreground/88 active:bg-foreground/80',
            'disabled:bg-selected disabled:text-muted-foreground',
          )}
        >
          <ArrowUp />
          {isWaiting && (
            <span className="absolute inset-0 animate-fade-in-late">
              <Spinner className="size-full" />
            </span>
          )}
        </button>
      </Tooltip>
    </div>
  );
});
