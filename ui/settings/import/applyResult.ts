// What became of each item that the user chose.
import type { ImportApplyResult, ImportSelection } from '@/shared/acp/results';

export type ItemResult = ImportApplyResult['results'][number];

const BENIGN_SKIP_REASONS = ['already_installed', 'already_configured'];
const MISSING = { outcome: 'error', reason: 'no result returned for this item' } as const;

export const isImported = ({ outcome }: ItemResult): boolean => outcome === 'imported';

/** The item was there before. */
export const wasSetUp = ({ outcome, reason = '' }: ItemResult): boolean =>
  outcome === 'skipped' && BENIGN_SKIP_REASONS.includes(reason);

const isSameItem = (one: ItemResult, other: ItemResult): boolean =>
  one.kind === other.kind &&
  one.sourceAppId === other.sourceAppId &&
  (one.kind === 'skill' ? one.path === other.path : one.name === other.name);

/** Adds a failure for every chosen item of which the agent's answer says nothing. */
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
  return failures.length > 0 ? { ...answer, results: [...answer.results, ...failures] } : answer;
}
