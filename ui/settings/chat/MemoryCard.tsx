// The switch for auto-memory. If the user can't change it, the description says why.
import { isOrgControlled, isOrgForcedOn } from '@/shared/acp/resources';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import { Button } from '@/ui/foundation/kit/Button';
import { CheckboxRow } from '../layout';
import type { MemoryAvailability } from './useMemoryResources';

const FALLBACK_LABEL = 'Auto-memory';
const FALLBACK_DESCRIPTION = 'Remember personal facts from chat conversations for future chats.';
const READ_FAILED_DESCRIPTION =
  'Could not check Auto-memory availability. Try again once the agent has finished starting.';
const UNAVAILABLE_DESCRIPTION =
  'Auto-memory is unavailable: the active agent runtime does not expose the memory resource API. Run chat sessions on the bundled Vexel agent — the toggle activates once it announces support.';

/**
 * Builds the text under the switch from the availability state. The resource's own description, or
 * the fallback, is used for the states from 'disabled-at-source' down; the first three replace it
 * with a fixed message. The switch has no default, so a new state needs its own case here to keep
 * the return type a plain string.
 */
function resolveMemoryDescription({ state, resource }: MemoryAvailability): string {
  const base = resource?.description ?? FALLBACK_DESCRIPTION;
  switch (state) {
    case 'resolving':
      return 'Checking memory availability…';
    case 'unavailable':
      return READ_FAILED_DESCRIPTION;
    case 'unsupported':
      return UNAVAILABLE_DESCRIPTION;
    // The command is offered when the organization does not control the resource, because then the
    // user can turn it on without anyone else.
    case 'disabled-at-source':
      return isOrgControlled(resource)
        ? `${base} Auto-memory is disabled by your organization.`
        : `${base} Enable it with 'vexel resources enable ${MEMORY_RESOURCE_ID}', then restart the chat.`;
    case 'available':
    case 'not-provisioned':
      return isOrgForcedOn(resource) ? `${base} Auto-memory is enabled by your organization.` : base;
  }
}

interface MemoryCardProps {
  availability: MemoryAvailability;
  enabled: boolean;
  disabled: boolean;
  onChange: (enabled: boolean) => void;
  onRetry: () => void;
}

export function MemoryCard({ availability, enabled, disabled, onChange, onRetry }: MemoryCardProps) {
  const { state, resource } = availability;
  // Nothing is rendered here, so the same state in resolveMemoryDescription serves to complete its
  // switch.
  if (state === 'not-provisioned') return null;
  const available = state === 'available';
  // A forced-on resource shows a ticked, locked box whatever `enabled` says: with state
  // 'available' and `enabled` false, `checked` is still true and `disabled` is true. In any other
  // state the box is unticked and locked.
  const lockedOn = isOrgForcedOn(resource);
  return (
    <div className="mt-1 border-t pt-4">
      <CheckboxRow
        label={resource?.label ?? FALLBACK_LABEL}
        description={resolveMemoryDescription(availability)}
        checked={available && (lockedOn || enabled)}
        onCheckedChange={onChange}
        disabled={!available || disabled || lockedOn}
        dimmed={false}
      />
      {state === 'unavailable' && (
        <Button variant="link" size="xs" className="mt-1 ml-5 underline" onClick={onRetry}>
          Retry
        </Button>
      )}
    </div>
  );
}
