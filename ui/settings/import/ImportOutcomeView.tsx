// The result of an import: what was imported, what was already set up, and what failed.
import type { ImportApplyResult } from '@/shared/acp/results';
import { counted } from '@/shared/utils/plural';
import { Button } from '@/ui/foundation/kit/Button';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { isImported, type ItemResult, wasSetUp } from './applyResult';
import { Screen } from './screens';

const failureLine = ({ name, path, sourceAppId, reason }: ItemResult): string =>
  [name || path || sourceAppId, reason].filter(Boolean).join(' — ');

function headline(skills: number, servers: number, hasProblems: boolean): string {
  const summary = `Imported ${counted(skills, 'skill')} and ${counted(servers, 'server')}`;
  if (skills + servers > 0) return hasProblems ? `${summary} — some items could not be brought over:` : `${summary}.`;
  return hasProblems
    ? 'Some items could not be brought over:'
    : 'Everything Vexel found is already set up — nothing needed importing.';
}

interface ImportOutcomeViewProps {
  result: ImportApplyResult;
  onDone: () => void;
}

export function ImportOutcomeView({ result: { results, warnings = [] }, onDone }: ImportOutcomeViewProps) {
  const imported = results.filter(isImported);
  const skills = imported.filter(({ kind }) => kind === 'skill').length;
  const setUpCount = results.filter(wasSetUp).length;
  const failures = results.filter((result) => !isImported(result) && !wasSetUp(result));
  const problems = [...failures.map(failureLine), ...warnings];
  return (
    <Screen actions={<Button {...oncePerGesture(onDone)}>Continue</Button>}>
      <p role="status">{headline(skills, imported.length - skills, problems.length > 0)}</p>
      {problems.length > 0 && (
        <ul className="flex max-h-[40vh] flex-col gap-1 overflow-y-auto wrap-anywhere text-destructive">
          {problems.map((line, index) => (
            <li key={index}>{line}</li>
          ))}
        </ul>
      )}
      {setUpCount > 0 && (
        <p className="text-muted-foreground">
          {counted(setUpCount, 'item')} {setUpCount === 1 ? 'was' : 'were'} already set up in Vexel.
        </p>
      )}
    </Screen>
  );
}
