// The composer below a conversation that the user can only read.
import { Composer } from '@/ui/composer/Composer';
import type { ToolbarOptions } from '@/ui/composer/controls';
import { resolveModeDefaults } from '@/ui/foundation/configDefaults';
import { useSessionScope } from '@/ui/foundation/session/modeSession';
import type { SessionViewState } from '@/ui/foundation/session/types';
import { useConfig } from '@/ui/foundation/useConfig';

export interface ReadOnlyComposerProps extends Pick<
  ToolbarOptions,
  'model' | 'models' | 'permissionMode' | 'permissionModes'
> {
  session: SessionViewState;
}

export function ReadOnlyAgentTimelineComposer({ session, model, permissionMode, ...offered }: ReadOnlyComposerProps) {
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
      permissionMode={permissionMode ?? defaults.permissionMode}
      {...offered}
      contextUsage={session.usage}
      showContextGauge
    />
  );
}
