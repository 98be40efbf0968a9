// The less common settings of an MCP server.
import { ChevronDown } from 'lucide-react';
import type { ReactNode } from 'react';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '@/ui/foundation/kit/Collapsible';
import { CheckboxRow, SettingsField } from '../../layout';
import { SelectField, TextField, TWO_COLUMNS } from './controls';
import type { McpServerFormState } from './formState';
import { LABELS } from './labels';
import { DIRECT_TOOLS_OPTIONS, LIFECYCLE_OPTIONS } from './options';
import { ProbeStateBlock } from './ProbeStateBlock';
import { StdioAdvancedFields } from './StdioServerFields';
import { UrlAdvancedFields } from './UrlServerFields';
import type { FormUpdates } from './useMcpServerForm';
import type { ProbeTools } from './useProbeTools';

const Group = ({ title, children }: { title: string; children: ReactNode }) => (
  <section aria-label={title} className="flex flex-col gap-2.5">
    <h3 className="font-medium">{title}</h3>
    {children}
  </section>
);

interface AdvancedProps {
  form: McpServerFormState;
  update: FormUpdates;
  probe: ProbeTools;
  onGoToOAuth: () => void;
}

const ToolFields = ({ form, update, ...block }: AdvancedProps) => (
  <div className={TWO_COLUMNS}>
    <div className="flex min-w-0 flex-col gap-1.5">
      <SelectField
        label="Direct tools"
        options={DIRECT_TOOLS_OPTIONS}
        value={form.directToolsMode}
        onChange={(directToolsMode) => update.common({ directToolsMode })}
      />
      {form.directToolsMode === 'selected' && (
        <ProbeStateBlock
          {...block}
          label="Direct tools selection"
          placeholder="Select tools to expose"
          selected={form.directToolsList}
          onChange={(directToolsList) => update.common({ directToolsList })}
        />
      )}
    </div>
    <SettingsField label="Exclude tools">
      <ProbeStateBlock
        {...block}
        label="Exclude tools selection"
        placeholder="Select tools to exclude"
        selected={form.excludeTools}
        onChange={(excludeTools) => update.common({ excludeTools })}
      />
    </SettingsField>
  </div>
);

export function AdvancedSettingsSection(props: AdvancedProps) {
  const { form, update } = props;
  return (
    <Collapsible className="border-t border-foreground/10 pt-2">
      <CollapsibleTrigger className="font-semibold">
        Advanced
        <ChevronDown aria-hidden />
      </CollapsibleTrigger>
      <CollapsibleContent className="gap-5">
        {form.kind === 'stdio' ? (
          <Group title="Environment">
            <StdioAdvancedFields form={form} update={update.stdio} />
          </Group>
        ) : (
          <Group title="Custom headers">
            <UrlAdvancedFields form={form} update={update.url} />
          </Group>
        )}
        <Group title="Connection">
          <div className={TWO_COLUMNS}>
            <SelectField
              label="Lifecycle"
              options={LIFECYCLE_OPTIONS}
              value={form.lifecycle}
              onChange={(lifecycle) => update.common({ lifecycle })}
            />
            <TextField
              type="number"
              min={0}
              step={1}
              label={LABELS.idleTimeout}
              placeholder="optional"
              value={form.idleTimeout}
              onChange={(idleTimeout) => update.common({ idleTimeout })}
            />
          </div>
        </Group>
        <Group title="Tools">
          <ToolFields {...props} />
        </Group>
        <Group title="Debugging">
          <div className="flex flex-wrap gap-x-6 gap-y-2">
            <CheckboxRow
              label="Expose resources"
              checked={form.exposeResources}
              onCheckedChange={(exposeResources) => update.common({ exposeResources, exposeResourcesExplicit: true })}
            />
            <CheckboxRow
              label="Debug"
              checked={form.debug}
              onCheckedChange={(debug) => update.common({ debug, debugExplicit: true })}
            />
          </div>
        </Group>
      </CollapsibleContent>
    </Collapsible>
  );
}
