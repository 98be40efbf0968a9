// The defaults for new chats.
import { SessionDefaults } from '../fields';
import { plainHeader, type SectionPanelProps, TitledCard } from '../layout';
import { MemoryCard } from './MemoryCard';
import { useMemoryResources } from './useMemoryResources';

export const ChatSectionHeader = plainHeader('Chat', 'Configure chat mode.');

export function ChatSectionPanel({ form }: SectionPanelProps) {
  const { availability, retry } = useMemoryResources();
  return (
    <TitledCard title="Defaults for new chats">
      <SessionDefaults
        form={form}
        models={form.chatModels}
        model={form.chatModel}
        onModelChange={form.setter('chatModel')}
        permissionMode={form.chatPermissionMode}
        onPermissionModeChange={form.setter('chatPermissionMode')}
      />
      <MemoryCard
        availability={availability}
        enabled={form.chatAutoMemoryEnabled}
        disabled={!form.ready}
        onChange={form.setter('chatAutoMemoryEnabled')}
        onRetry={retry}
      />
    </TitledCard>
  );
}
