// Asks the agent whether it supports auto-memory, each time the "Chat" section is shown.
import { useEffect, useState } from 'react';
import { isDefaultOffResource } from '@/shared/acp/resources';
import type { ListResourcesResult, ResourceInfo } from '@/shared/acp/results';
import { MEMORY_RESOURCE_ID } from '@/shared/constants/app';
import { ipc } from '@/ui/foundation/ipc';

const READ_TIMEOUT_MS = 10_000;

/**
 * The optional `resource?: undefined` lets callers destructure `resource` from any state, while a
 * check of the state still narrows it to a ResourceInfo.
 */
export type MemoryAvailability =
  | { state: 'resolving' | 'unavailable' | 'unsupported' | 'not-provisioned'; resource?: undefined }
  | { state: 'disabled-at-source' | 'available'; resource: ResourceInfo };

function availabilityOf({ supported, resources }: ListResourcesResult): MemoryAvailability {
  // An agent without support and a list without the memory entry both end as 'unsupported'.
  const resource = supported ? resources.find(({ id }) => id === MEMORY_RESOURCE_ID) : undefined;
  if (!resource) return { state: 'unsupported' };
  if (resource.enabled) return { state: 'available', resource };
  return isDefaultOffResource(resource) ? { state: 'not-provisioned' } : { state: 'disabled-at-source', resource };
}

/**
 * The 'resolving' state is itself the request: entering it runs the effect, and `retry` merely
 * sets it again. A retry during a read starts no second one, because `resolving` stays true.
 */
export function useMemoryResources() {
  const [availability, setAvailability] = useState<MemoryAvailability>({ state: 'resolving' });
  const resolving = availability.state === 'resolving';

  useEffect(() => {
    if (!resolving) return;
    let over = false;
    const end = () => {
      over = true;
      clearTimeout(timer);
    };
    // The first of answer, failure and timeout wins. After that, or after unmounting, `over` drops
    // late results.
    const settle = (answer: MemoryAvailability) => {
      if (!over) setAvailability(answer);
      end();
    };
    const giveUp = () => settle({ state: 'unavailable' });
    const timer = setTimeout(giveUp, READ_TIMEOUT_MS);
    // A rejected call and an error thrown in availabilityOf both reach giveUp.
    ipc.listResources().then(availabilityOf).then(settle, giveUp);
    return end;
  }, [resolving]);

  return { availability, retry: () => setAvailability({ state: 'resolving' }) };
}
