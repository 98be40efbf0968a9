// Imports skills and MCP servers from other agent applications. It is a step of the onboarding, and is also available
// in the settings.
import { ImportOutcomeView } from './ImportOutcomeView';
import { DiscoveringView, DiscoveryErrorView, EverythingSetUpView, NothingFoundView, SettledScreen } from './screens';
import { hasItems } from './selection';
import { SelectionScreen } from './SelectionScreen';
import { type ImportStepProps, useImportFlow } from './useImportFlow';

/**
 * Order matters here: the checks on `discovery` come before the later phases, so the branches
 * after them can rely on a loaded discovery that has items.
 */
export function ImportStep(props: ImportStepProps) {
  const { phase, discovery, included, error, result, complete, enter, ...flow } = useImportFlow(props);
  const hasMessages = props.emptyDiscoveryBehavior === 'message';
  const skip = { skipLabel: hasMessages ? 'Close' : 'Skip', onSkip: complete };

  if (phase === 'discovering') return <DiscoveringView {...skip} />;
  // A failed search also ends in phase 'settled', but without a discovery, so this must be tested
  // before that phase.
  if (!discovery || !included) return error !== undefined && <DiscoveryErrorView {...skip} message={error} />;
  // Tests the unfiltered discovery, so unticking every app doesn't count as finding nothing.
  if (!discovery.apps.some(hasItems)) return hasMessages && <NothingFoundView onClose={complete} />;
  if (phase === 'everythingSetUp') return <EverythingSetUpView onClose={complete} />;
  if (phase === 'outcome') return result && <ImportOutcomeView result={result} onDone={complete} />;
  // Gets the full `discovery`, since an unticked app must stay in the list to be ticked again.
  if (phase === 'settled') {
    return (
      <SettledScreen
        {...skip}
        discovery={discovery}
        sources={flow.sources}
        onSourcesChange={flow.setSources}
        onContinue={() => enter('selecting')}
      />
    );
  }
  // Covers 'selecting' and 'applying', so the screen stays mounted during the import and `choice`
  // survives a failure.
  return (
    <SelectionScreen
      {...skip}
      discovery={included}
      choice={flow.choice}
      onChoiceChange={flow.setChoice}
      alreadySetUp={flow.alreadySetUp}
      error={error}
      isApplying={phase === 'applying'}
      isReady={flow.isReady}
      onApply={() => void flow.applySelected()}
    />
  );
}
