// The controls around the composer of a new session, in states that are hard to reach in the application.
import { useState } from 'react';
import type { PathTrustInfo } from '@/shared/acp/results';
import type { SessionEnvironment } from '@/shared/types/session';
import { EnvironmentToggle } from '@/ui/composer/launch/EnvironmentToggle';
import { TrustWarningBanner } from '@/ui/composer/launch/folderTrust';
import { SearchableSelect, type SearchableOption } from '@/ui/foundation/kit/SearchableSelect';
import { Fields, Row, Section } from './layout';

/**
 * The suspended workspace explains itself but can still be chosen, whereas the new one is
 * disabled. Twenty more, "Workspace 1" to "Workspace 20", give the search something to filter.
 */
const WORKSPACES: SearchableOption[] = [
  { id: 'none', label: 'No remote workspace' },
  { id: 'atlas', label: 'Atlas' },
  { id: 'suspended', label: 'Basalt', desc: "Suspended — sessions can't start until it's reactivated." },
  { id: 'new', label: 'Cinder', desc: "Still setting up — bind it once it's active.", disabled: true },
  ...Array.from({ length: 20 }, (_, index) => ({ id: `more-${index}`, label: `Workspace ${index + 1}` })),
];

/**
 * Takes the blocked items as separate arguments, so untrusted() yields an empty list and shows the
 * banner with nothing blocked.
 */
const untrusted = (...blocked: PathTrustInfo['blocked']): PathTrustInfo => ({
  trusted: false,
  blocked,
  decisionSource: null,
});

export function NewSessions() {
  const [environment, setEnvironment] = useState<SessionEnvironment['kind']>('local');
  // Only the first select follows this state; the rest have fixed values, though they share its
  // setter.
  const [workspace, setWorkspace] = useState('atlas');
  // Common props, spread first so that a sample can replace them. The one called "Gone" does so
  // with an empty list, and its value therefore matches no option.
  const select = { options: WORKSPACES, onValueChange: setWorkspace, placeholder: 'No remote workspace selected' };
  // The two banners show the extremes: nothing blocked with a short name, and three blocked items
  // with a name too long for a button.
  return (
    <Section title="New sessions">
      <Row label="environment">
        <EnvironmentToggle value={environment} onChange={setEnvironment} />
      </Row>
      <Fields label="search select">
        <SearchableSelect {...select} ariaLabel="Workspace" value={workspace} noMatchLabel="No workspaces match" />
        <SearchableSelect {...select} ariaLabel="Nothing chosen" value="" />
        <SearchableSelect {...select} ariaLabel="Gone" value="ws-4711" options={[]} emptyLabel="No workspaces" />
        <SearchableSelect {...select} ariaLabel="Disabled" value="atlas" disabled />
      </Fields>
      <TrustWarningBanner result={untrusted()} projectName="Shop" onTrust={() => {}} />
      <TrustWarningBanner
        result={untrusted('skills', 'project_config', 'pi_settings')}
        projectName="A project whose name is far too long to fit on a button, as names tend to be in real projects"
        onTrust={() => {}}
      />
    </Section>
  );
}
