// The composer below a conversation that the user can only read.
import type { ModelInfo, PermissionModeInfo } from '@/shared/types/capabilities';
import { Composer } from '@/ui/composer/Composer';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { useSessionScope } from '@/ui/foundation/session/modeSession';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useConfig } from '@/ui/foundation/useConfig';

export interface ReadOnlyComposerProps {
  session: SessionViewState;
  model?: string;
  models?: readonly ModelInfo[];
  permissionMode?: string;
  permissionModes?: readonly PermissionModeInfo[];
}

export function ReadOnlyAgentTimelineComposer({
  session,
  model,
  models,
  permissionMode,
  permissionModes,
}: ReadOnlyComposerProps) {
  const scope = useSessionScope();
  const { codeDefaults, chatDefaults } = useConfig();
  const defaults = resolveModeDefaults(scope, codeDefaults, chatDefaults);
  return (
    <Composer
      scope={scope}
      sessionId={session.sessionId}
      title="Subagent session (read-only)"
      placeholder="Prompting isn't available for this subagent"
      compact
      canSubmit={false}
      disabled
      model={model ?? defaults.model}
      models={models}
      permissionMode={permissionMode ?? defaults.permissionMode}
      permissionModes={permissionModes}
      contextUsage={session.usage}
      showContextGauge
    />
  );
}
