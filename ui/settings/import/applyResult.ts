// What became of each item that the user chose.
import type { ImportApplyResult, ImportSelection } from '@/shared/acp/results';

export type ItemResult = ImportApplyResult['results'][number];

const BENIGN_SKIP_REASONS = ['already_installed', 'already_configured'];
const MISSING = { outcome: 'error', reason: 'no result returned for this item' } as const;

export const isImported = ({ outcome }: ItemResult): boolean => outcome === 'imported';

/** The item was there before. */
export const wasSetUp = ({ outcome, reason = '' }: ItemResult): boolean =>
  outcome === 'skipped' && BENIGN_SKIP_REASONS.includes(reason);

const LEFT_OUT = { outcome: 'error', reason: 'another one of this name was imported' } as const;

/** The agent calls it set up, but what it found there is what this import has just brought over from another application. */
const wasLeftOut = (item: ItemResult, results: readonly ItemResult[]): boolean =>
  wasSetUp(item) && results.some((other) => isImported(other) && other.kind === item.kind && other.name === item.name);

const isSameItem = (one: ItemResult, other: ItemResult): boolean =>
  one.kind === other.kind &&
  one.sourceAppId === other.sourceAppId &&
  (one.kind === 'skill' ? one.path === other.path : one.name === other.name);

/** The answer with a failure for every chosen item that was left out, or of which it says nothing. */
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
