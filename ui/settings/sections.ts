// The sections of the settings, in the order of the sidebar. To add a section, add an entry here.
import {
  Bell,
  Cloud,
  Code,
  type LucideIcon,
  MessageSquare,
  Plug,
  RefreshCw,
  Server,
  SlidersHorizontal,
  Toolbox,
  User,
} from 'lucide-react';
import { type ComponentType, lazy } from 'react';
import type { SettingsSection } from '@/ui/foundation/stores/settingsStore';
import { AccountSectionHeader, AccountSectionPanel } from './account/AccountSection';
import { ChatSectionHeader, ChatSectionPanel } from './chat/ChatSection';
import { CodeSectionHeader, CodeSectionPanel } from './CodeSection';
import { GeneralSectionHeader, GeneralSectionPanel } from './GeneralSection';
import type { InstantPanelProps, SectionHeaderProps, SectionPanelProps } from './layout';
import { NotificationsSectionHeader, NotificationsSectionPanel } from './NotificationsSection';
import { RemoteWorkspacesSectionHeader, RemoteWorkspacesSectionPanel } from './RemoteWorkspacesSection';

const connectorsSection = () => import('./connectors/ConnectorsSection');
const mcpSection = () => import('./mcp/McpSection');
const skillsSection = () => import('./skills/SkillsSection');
const updatesSection = () => import('./updates/UpdatesSection');

/** The headings in the sidebar. A heading without sections is hidden. */
export const SECTION_GROUPS = ['Settings', 'Customize'] as const;

interface SectionEntry {
  id: SettingsSection;
  group: (typeof SECTION_GROUPS)[number];
  label: string;
  icon: LucideIcon;
  /** This component and the panel may be `lazy`. */
  Header: ComponentType<SectionHeaderProps>;
  /** The section is only offered to users for whom this development feature is enabled. */
  devFeature?: 'remote-workspaces';
}

/** A section that edits the form shows Cancel and Save while the form has unsaved changes. */
type SectionPanel =
  | { editsForm: true; Panel: ComponentType<SectionPanelProps> }
  | { editsForm?: never; Panel: ComponentType<InstantPanelProps> };

export type Section = SectionEntry & SectionPanel;

/** If a section is not available, the first one is shown instead. */
export const SECTIONS: readonly [Section, ...Section[]] = [
  {
    id: 'general',
    group: 'Settings',
    label: 'General',
    icon: SlidersHorizontal,
    Header: GeneralSectionHeader,
    Panel: GeneralSectionPanel,
    editsForm: true,
  },
  {
    id: 'chat',
    group: 'Settings',
    label: 'Chat',
    icon: MessageSquare,
    Header: ChatSectionHeader,
    Panel: ChatSectionPanel,
    editsForm: true,
  },
  {
    id: 'code',
    group: 'Settings',
    label: 'Code',
    icon: Code,
    Header: CodeSectionHeader,
    Panel: CodeSectionPanel,
    editsForm: true,
  },
  {
    id: 'remote-workspaces',
    group: 'Settings',
    label: 'Remote workspaces',
    icon: Cloud,
    Header: RemoteWorkspacesSectionHeader,
    Panel: RemoteWorkspacesSectionPanel,
    editsForm: true,
    devFeature: 'remote-workspaces',
  },
  {
    id: 'account',
    group: 'Settings',
    label: 'Account',
    icon: User,
    Header: AccountSectionHeader,
    Panel: AccountSectionPanel,
  },
  {
    id: 'notifications',
    group: 'Settings',
    label: 'Notifications',
    icon: Bell,
    Header: NotificationsSectionHeader,
    Panel: NotificationsSectionPanel,
  },
  {
    id: 'updates',
    group: 'Settings',
    label: 'Updates',
    icon: RefreshCw,
    Header: lazy(async () => ({ default: (await updatesSection()).UpdatesSectionHeader })),
    Panel: lazy(async () => ({ default: (await updatesSection()).UpdatesSectionPanel })),
  },
  {
    id: 'skills',
    group: 'Customize',
    label: 'Skills',
    icon: Toolbox,
    Header: lazy(async () => ({ default: (await skillsSection()).SkillsSectionHeader })),
    Panel: lazy(async () => ({ default: (await skillsSection()).SkillsSectionPanel })),
  },
  {
    id: 'connectors',
    group: 'Customize',
    label: 'Connectors',
    icon: Plug,
    Header: lazy(async () => ({ default: (await connectorsSection()).ConnectorsSectionHeader })),
    Panel: lazy(async () => ({ default: (await connectorsSection()).ConnectorsSectionPanel })),
  },
  {
    id: 'mcp',
    group: 'Customize',
    label: 'MCP Servers',
    icon: Server,
    Header: lazy(async () => ({ default: (await mcpSection()).McpSectionHeader })),
    Panel: lazy(async () => ({ default: (await mcpSection()).McpSectionPanel })),
  },
];
