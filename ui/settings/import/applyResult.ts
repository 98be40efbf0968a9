// Determines the result of each item that the user selected.
import type { ImportApplyResult, ImportSelection } from '@/shared/acp/results';

export type ItemResult = ImportApplyResult['results'][number];

const BENIGN_SKIP_REASONS = ['already_installed', 'already_configured'];
const MISSING = { outcome: 'error', reason: 'no result returned for this item' } as const;

export const isImported = ({ outcome }: ItemResult): boolean => outcome === 'imported';

/** Whether the item was already set up before the import. */
export const wasSetUp = ({ outcome, reason = '' }: ItemResult): boolean =>
  outcome === 'skipped' && BENIGN_SKIP_REASONS.includes(reason);

const LEFT_OUT = { outcome: 'error', reason: 'another item with this name was imported' } as const;

/**
 * Whether the item was skipped in favour of another one with the same name. The agent reports it as already set up,
 * although this same import has just added the other one.
 */
const wasLeftOut = (item: ItemResult, results: readonly ItemResult[]): boolean =>
  wasSetUp(item) && results.some((other) => isImported(other) && other.kind === item.kind && other.name === item.name);

const isSameItem = (one: ItemResult, other: ItemResult): boolean =>
  one.kind === other.kind &&
  one.sourceAppId === other.sourceAppId &&
  (one.kind === 'skill' ? one.path === other.path : one.name === other.name);

/** Adds a failure for every selected item that was skipped in favour of another one, or is missing from the answer. */
export function reconcileApplyResult(selection: ImportSelection, answer: ImportApplyResult): ImportApplyResult {
  const unmatched = [...answer.results];
  const failures = [
    ...selection.skills.map((address): ItemResult => ({ kind: 'skill', ...address, ...MISSING })),
    ...selection.mcpServers.map((address): ItemResult => ({ kind: 'mcpServer', ...address, ...MISSING })),
  ].filter((item) => {
    const index = unmatched.findIndex((result) => isSameItem(result, item));
    if (index >= 0) unmatched.splice(index, 1);
    return index < 0;
  });
  const results = answer.results.map((item) => (wasLeftOut(item, answer.results) ? { ...item, ...LEFT_OUT } : item));
  return { ...answer, results: [...results, ...failures] };
}
