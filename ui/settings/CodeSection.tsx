// The defaults for new code tasks.
import type { DiffView } from '@/shared/constants/preferences';
import type { CodeMode } from '@/shared/types/session';
import { cn } from '@/ui/foundation/kit/cn';
import { type Choice, ChoiceSelect, FIELD_PAIR, SessionDefaults } from './fields';
import { plainHeader, type SectionPanelProps, SettingsField, TitledCard } from './layout';

const CODE_MODE_OPTIONS: readonly Choice<CodeMode>[] = [
  { id: 'cli', label: 'Vexel TUI' },
  { id: 'chat', label: 'Chat UI' },
];

const DIFF_VIEW_OPTIONS: readonly Choice<DiffView>[] = [
  { id: 'split', label: 'Split' },
  { id: 'inline', label: 'Inline' },
];

const CHANGED = 'w-full bg-accent/60';
const REMOVED = 'w-2/3 opacity-45';
/** Columns of bars, each of which represents a line of code. */
const SKETCHES: Record<DiffView, string[][]> = {
  split: [
    ['w-3/4', CHANGED, 'w-2/3', 'w-1/2'],
    ['w-3/4', CHANGED, 'w-1/2', 'w-2/3'],
  ],
  inline: [['w-3/4', REMOVED, CHANGED, 'w-1/2']],
};

const DiffViewPreview = ({ mode }: { mode: DiffView }) => (
  <span aria-hidden className="flex forced-color-adjust-none divide-x rounded-md bg-code py-3">
    {SKETCHES[mode].map((bars, column) => (
      <span key={column} className="flex flex-1 flex-col gap-2 px-2 @md:px-3">
        {bars.map((bar) => (
          <span key={bar} className={cn('h-1.5 rounded-full bg-border-emphasis', bar)} />
        ))}
      </span>
    ))}
  </span>
);

const DiffLayoutSetting = ({ form }: SectionPanelProps) => (
  <div role="radiogroup" aria-label="Diff layout" className={cn('grid grid-cols-2 gap-3', !form.ready && 'opacity-50')}>
    {DIFF_VIEW_OPTIONS.map(({ id, label }) => (
      <label
        key={id}
        className={cn(
          'relative flex flex-col gap-2 rounded-lg border p-2 text-center text-muted-foreground transition-colors',
          'has-checked:border-accent has-checked:bg-accent-soft has-checked:font-medium has-checked:text-foreground',
          'has-focus-visible:outline-2 has-focus-visible:outline-offset-1 has-focus-visible:outline-accent',
          form.ready && id !== form.codeDiffView && 'hover:bg-hover hover:text-foreground',
        )}
      >
        <input
          type="radio"
          name="settings-diff-layout"
          className="sr-only"
          checked={id === form.codeDiffView}
          // Browsers let Tab reach only the chosen option anyway. The dialog needs this attribute to find its last Tab
          // stop, after which the focus returns to the first one.
          tabIndex={id === form.codeDiffView ? 0 : -1}
          onChange={() => form.setter('codeDiffView')(id)}
          disabled={!form.ready}
        />
        <DiffViewPreview mode={id} />
        {label}
      </label>
    ))}
  </div>
);

export const CodeSectionHeader = plainHeader('Code', 'Configure code mode.');

export const CodeSectionPanel = ({ form }: SectionPanelProps) => (
  <TitledCard title="Defaults for new code tasks">
    <SessionDefaults
      form={form}
      models={form.codeModels}
      model={form.codeModel}
      onModelChange={form.setter('codeModel')}
      permissionMode={form.codePermissionMode}
      onPermissionModeChange={form.setter('codePermissionMode')}
    />
    <div className={FIELD_PAIR}>
      <SettingsField label="Interface">
        <ChoiceSelect
          label="Interface"
          options={CODE_MODE_OPTIONS}
          value={form.codeMode}
          onChange={form.setter('codeMode')}
          disabled={!form.ready}
        />
      </SettingsField>
    </div>
    <SettingsField label="Diff layout">
      <DiffLayoutSetting form={form} />
    </SettingsField>
  </TitledCard>
);
