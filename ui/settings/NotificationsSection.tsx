// The settings for desktop notifications.
import { APP_NAME } from '@/shared/constants/app';
import type { NotificationSettings } from '@/shared/constants/preferences';
import { CheckboxRow, type InstantPanelProps, plainHeader, TitledCard } from './layout';

interface NotificationField {
  field: keyof NotificationSettings;
  label: string;
  description?: string;
}

const MASTER_NOTIFICATION_FIELDS: readonly NotificationField[] = [
  { field: 'enabled', label: 'Enable notifications' },
  {
    field: 'onlyWhenBackground',
    label: 'Only when the app is in the background',
    description: 'Skip notifications while you are actively using the app.',
  },
];

const EVENT_NOTIFICATION_FIELDS: readonly NotificationField[] = [
  {
    field: 'onTurnComplete',
    label: 'A response finishes',
    description: 'The agent completes its reply to your message.',
  },
  {
    field: 'onApprovalNeeded',
    label: 'The agent asks for approval',
    description: 'The agent wants to run an action and needs your confirmation.',
  },
  {
    field: 'onInputNeeded',
    label: 'The agent waits for your input',
    description: 'The agent cannot continue without more information from you.',
  },
  { field: 'onError', label: 'A session fails', description: 'A session runs into an error.' },
];

interface NotificationGroupProps extends InstantPanelProps {
  title: string;
  fields: readonly NotificationField[];
}

const NotificationGroup = ({ title, fields, form }: NotificationGroupProps) => (
  <TitledCard title={title}>
    {fields.map(({ field, ...texts }) => (
      <CheckboxRow
        key={field}
        {...texts}
        checked={form.notificationSettings[field]}
        onCheckedChange={form.handleNotificationChange(field)}
        disabled={!form.ready || (field !== 'enabled' && !form.notificationSettings.enabled)}
      />
    ))}
  </TitledCard>
);

export const NotificationsSectionHeader = plainHeader('Notifications', `Choose when ${APP_NAME} should notify you.`);

export const NotificationsSectionPanel = ({ form }: InstantPanelProps) => (
  <>
    <NotificationGroup title="Desktop notifications" fields={MASTER_NOTIFICATION_FIELDS} form={form} />
    <NotificationGroup title="Notify me when" fields={EVENT_NOTIFICATION_FIELDS} form={form} />
  </>
);
