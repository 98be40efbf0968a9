// What the views draw of conversations. An empty chat needs none of it.
import { afterFirstScreen } from '@/ui/foundation/kit/afterFirstScreen';

export const AgentTimelineView = afterFirstScreen(
  async () => (await import('@/ui/timeline/AgentTimelineView')).AgentTimelineView,
);
export const AgentPane = afterFirstScreen(async () => (await import('@/ui/timeline/subagents/AgentPane')).AgentPane);
export const PermissionPrompt = afterFirstScreen(
  async () => (await import('@/ui/timeline/PermissionPrompt')).PermissionPrompt,
);
export const Elicitation = afterFirstScreen(
  async () => (await import('@/ui/timeline/questions/Elicitation')).Elicitation,
);
