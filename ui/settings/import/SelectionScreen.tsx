// Lets the user select which skills and servers to import, and one of several skills with the same name.
import { ChevronDown, type LucideIcon, Server, TriangleAlert, Wrench } from 'lucide-react';
import { useEffect, useState } from 'react';
import type { ImportDiscovery } from '@/shared/acp/results';
import { showInvisibleCharacters } from '@/shared/utils/invisibleCharacters';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { Checkbox } from '@/ui/foundation/kit/Checkbox';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '@/ui/foundation/kit/Collapsible';
import { oncePerGesture } from '@/ui/foundation/kit/oncePerGesture';
import { SettingsCard } from '@/ui/foundation/kit/SettingsCard';
import { Tooltip } from '@/ui/foundation/kit/Tooltip';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { Screen, SkipButton, type SkipProps } from './screens';
import {
  type AlreadySetUp,
  flattenDiscovery,
  type ImportChoice,
  type ImportItem,
  type ImportKind,
  isItemSelected,
  isSetUp,
  skillCollisions,
  toSkillName,
  unresolvedCollisions,
} from './selection';

/**
 * The choice is held by `useImportFlow` and handed down unchanged from the screen to each row, so
 * group cards and rows edit the same object.
 */
interface ChoiceProps {
  choice: ImportChoice;
  /**
   * Takes the complete new choice, not a change to it, so callers must spread the old one or they
   * lose the other marks.
   */
  onChoiceChange: (choice: ImportChoice) => void;
  alreadySetUp: AlreadySetUp;
}

interface ImportItemRowProps extends ChoiceProps {
  kind: ImportKind;
  item: ImportItem;
  /** All skills with this name, including this one. Only one of them can be imported. */
  clashing?: readonly ImportItem[];
}

/**
 * The row keeps no state. `isItemSelected` derives its tick from the group's checkbox, the
 * already-set-up names and the item's own mark, and an item without a mark counts as ticked.
 */
function ImportItemRow({ kind, item, clashing = [], choice, onChoiceChange, alreadySetUp }: ImportItemRowProps) {
  const { key } = item;
  // These converted strings are for display. Lookups and marks use the raw `item` and its `key`.
  const name = showInvisibleCharacters(item.name);
  const detail = showInvisibleCharacters(item.detail);
  const sourceAppName = showInvisibleCharacters(item.sourceAppName);
  // An item that is already set up appears unticked and disabled whatever its mark says, because
  // `isItemSelected` rejects it too.
  const isAlreadySetUp = isSetUp(alreadySetUp, kind, item);

  function tick(checked: boolean): void {
    // Ticking one of several skills with the same name unticks the rest, like a radio group.
    // Unticking changes just this row, so it is possible to leave all of them out.
    const others = checked ? clashing.map((other) => [other.key, false]) : [];
    // `[key]` must come last, because `clashing` contains this item too. With A and B clashing,
    // ticking A first writes A: false and B: false, then A: true, which leaves B unticked. In
    // another order, A would untick itself.
    onChoiceChange({ ...choice, items: { ...choice.items, ...Object.fromEntries(others), [key]: checked } });
  }

  return (
    <li>
      <label {...USER_CONTENT} className="flex min-h-10 items-center gap-3 py-1.5">
        <span className="min-w-0 flex-1 wrap-anywhere">
          {kind === 'skills' ? `/${name}` : name}
          {detail && (
            <span title={detail} className="block truncate font-mono text-xs text-muted-foreground">
              {detail}
            </span>
          )}
        </span>
        {isAlreadySetUp && (
          <Tooltip content="Already set up in Vexel.">
            <span
              role="img"
              aria-label={`${name} is already set up in Vexel`}
              tabIndex={0}
              className="shrink-0 rounded-sm text-attention"
            >
              <TriangleAlert aria-hidden />
            </span>
          </Tooltip>
        )}
        <span title={sourceAppName} className="max-w-2/5 truncate text-xs text-muted-foreground">
          {sourceAppName}
        </span>
        <Checkbox
          aria-label={`Import ${name} from ${sourceAppName}`}
          checked={isItemSelected(choice, kind, item, alreadySetUp)}
          disabled={!choice[kind] || isAlreadySetUp}
          onCheckedChange={tick}
        />
      </label>
    </li>
  );
}

interface Group {
  kind: ImportKind;
  label: string;
  icon: LucideIcon;
}

/**
 * The order here is the order of the cards. `kind` is also the property of `ImportChoice` that
 * holds the group's checkbox.
 */
const GROUPS: readonly Group[] = [
  { kind: 'skills', label: 'Skills', icon: Wrench },
  { kind: 'mcpServers', label: 'MCPs', icon: Server },
];

interface ImportGroupCardProps extends ChoiceProps {
  group: Group;
  items: readonly ImportItem[];
  collisions: ReadonlyMap<string, readonly ImportItem[]>;
}

/**
 * The group's checkbox changes just `choice[kind]` and leaves the marks in `items` alone, so
 * switching a group off and on again brings back the earlier ticks. Clashes are looked up by
 * `toSkillName`, the form that `skillCollisions` uses as its key: "My Skill" and "my_skill" both
 * become "my-skill" and so share one entry. Servers get no clash list, so ticking one never
 * unticks another.
 */
const ImportGroupCard = ({ group: { kind, label, icon: Icon }, items, collisions, ...props }: ImportGroupCardProps) => (
  <SettingsCard className="py-0">
    <Collapsible>
      {/* This header is sticky, so that a long list can be closed from anywhere in it. */}
      <div className="sticky top-0 z-1 flex items-center gap-3 bg-surface py-1.5">
        <Icon aria-hidden className="text-muted-foreground" />
        <CollapsibleTrigger>
          {label}
          <ChevronDown aria-hidden />
        </CollapsibleTrigger>
        <Checkbox
          aria-label={`Import ${label.toLowerCase()}`}
          checked={props.choice[kind]}
          onCheckedChange={(checked) => props.onChoiceChange({ ...props.choice, [kind]: checked })}
        />
      </div>
      <CollapsibleContent className="pt-0">
        <ul className="divide-y border-t">
          {items.map((item) => (
            <ImportItemRow
              {...props}
              key={item.key}
              kind={kind}
              item={item}
              clashing={kind === 'skills' ? collisions.get(toSkillName(item.name)) : undefined}
            />
          ))}
        </ul>
      </CollapsibleContent>
    </Collapsible>
  </SettingsCard>
);

/**
 * The names arrive in their `toSkillName` form, so they can differ from the spelling in the rows.
 * Callers must pass at least one.
 */
const collisionText = (names: readonly string[]): string =>
  names.length === 1
    ? `“${names[0]}” is offered by more than one tool — tick the one to import.`
    : `Offered by more than one tool — tick one of each: ${names.join(', ')}.`;

interface ImportSelectionProps extends ChoiceProps {
  discovery: ImportDiscovery;
  unresolved: readonly string[];
}

function ImportSelection({ discovery, unresolved, ...props }: ImportSelectionProps) {
  // Computed from the apps that are still included, so a clash disappears when the app with the
  // other skill was unticked on the previous screen.
  const collisions = skillCollisions(discovery);
  return (
    <>
      <p className="text-muted-foreground">Choose what to bring over. Your existing setup won't be affected.</p>
      {/* This part scrolls, so that everything below it stays visible. */}
      <div className="-mr-4 flex max-h-[max(9rem,calc(100vh-26rem))] flex-col gap-3 overflow-y-auto pr-1.5 [scrollbar-gutter:stable]">
        {GROUPS.map((group) => {
          // A kind without items gets no card.
          const items = flattenDiscovery(discovery, group.kind);
          return (
            items.length > 0 && (
              <ImportGroupCard {...props} key={group.kind} group={group} items={items} collisions={collisions} />
            )
          );
        })}
      </div>
      {unresolved.length > 0 && (
        <Alert variant="destructive">
          <AlertDescription className="max-h-24 overflow-y-auto">{collisionText(unresolved)}</AlertDescription>
        </Alert>
      )}
    </>
  );
}

interface SelectionScreenProps extends ChoiceProps, SkipProps {
  discovery: ImportDiscovery;
  error?: string;
  isApplying: boolean;
  /** Whether it is known what is already set up. */
  isReady: boolean;
  /**
   * Also called when nothing is ticked. `applySelected` then ends the import or shows that
   * everything is set up, without asking the agent to import.
   */
  onApply: () => void;
}

/** After this time, the user can leave the import even if the agent hasn't answered. */
const SKIP_AFTER_MS = 10_000;

/**
 * Continue stays disabled until the installed skills are known and no name has two ticked skills.
 * An empty selection doesn't disable it.
 */
export function SelectionScreen({ error, isApplying, isReady, onApply, ...props }: SelectionScreenProps) {
  const { discovery, choice, alreadySetUp } = props;
  // Items start out ticked, so two new skills with the same name block Continue until one of them
  // is unticked or the whole group is switched off. Names that are already installed don't block
  // it, since their items count as unselected.
  const unresolved = unresolvedCollisions(discovery, choice, alreadySetUp.installedSkillNames);
  // Only matters while applying; before that, the skip button is enabled anyway.
  const [isOverdue, setOverdue] = useState(false);
  // Starts the wait when an import begins. Leaving after it doesn't cancel the request:
  // `useImportFlow` still reports a failure, as a toast.
  useEffect(() => {
    if (!isApplying) return;
    const timer = setTimeout(() => setOverdue(true), SKIP_AFTER_MS);
    return () => {
      clearTimeout(timer);
      // Without this reset, a second attempt after a failed one would offer the skip button at
      // once instead of after another 10 seconds.
      setOverdue(false);
    };
  }, [isApplying]);
  return (
    <Screen
      actions={
        <>
          <SkipButton {...props} disabled={isApplying && !isOverdue} />
          <Button busy={isApplying} disabled={!isReady || unresolved.length > 0} {...oncePerGesture(onApply)}>
            {isApplying ? 'Importing…' : 'Continue'}
          </Button>
        </>
      }
    >
      <ImportSelection {...props} unresolved={unresolved} />
      {error && (
        <p role="alert" className="max-h-40 overflow-y-auto wrap-anywhere text-destructive">
          {error}
        </p>
      )}
    </Screen>
  );
}
