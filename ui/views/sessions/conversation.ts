// The components that show a conversation. They are loaded later, because the first screen is often an empty chat.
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
