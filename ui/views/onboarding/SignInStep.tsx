// The sign-in choices: single sign-on or a new API key, the region, and the organization. The auth store signs in.
import { Globe } from 'lucide-react';
import { type ReactNode, useState } from 'react';
import { AUTH_METHOD_AGENT, AUTH_METHOD_SSO } from '@/shared/acp/vendor';
import { Button } from '@/ui/foundation/kit/Button';
import { cn } from '@/ui/foundation/kit/cn';
import { RichSelect } from '@/ui/foundation/kit/RichSelect';
import { Spinner } from '@/ui/foundation/kit/Spinner';
import { useAnnouncement } from '@/ui/foundation/kit/StatusRegion';
import { useAuthStore } from '@/ui/foundation/stores/authStore';
import { OrgSelectionPicker } from './OrgSelectionPicker';
import { offeredRegions, type RegionMethod } from './regions';

const auth = useAuthStore.getState;

const METHODS = {
  sso: {
    plainMethodId: AUTH_METHOD_SSO,
    action: 'Sign in with Vexel SSO',
    waiting: 'Signing in — complete the sign-in in your browser.',
    otherMethod: 'Create a new Vexel API key instead',
    start: (chosen?: RegionMethod) => auth().ssoLogin(chosen?.region),
    cancel: () => auth().cancelSsoLogin(),
  },
  apiKey: {
    plainMethodId: AUTH_METHOD_AGENT,
    action: 'Sign in',
    waiting: 'Signing in…',
    otherMethod: 'Use Vexel SSO instead',
    start: (chosen?: RegionMethod) => (chosen ? auth().loginWithMethod(chosen.id) : auth().login()),
    cancel: () => auth().cancelLogin(),
  },
};

/** Takes up its space even if it is empty, so that the buttons don't move away from under the pointer. */
function ProgressLine({ waiting }: { waiting?: string }) {
  const phase = useAuthStore((state) => state.loginPhase);
  const error = useAuthStore((state) => state.loginError);
  useAnnouncement(phase === 'pending' ? waiting : undefined);
  return (
    <div className="flex min-h-12 items-center py-2 text-center low:min-h-9">
      {phase === 'pending' && waiting && (
        <p className="flex animate-fade-in items-center gap-2">
          <Spinner size="sm" className="text-accent" />
          {waiting}
        </p>
      )}
      {phase === 'error' && (
        <p
          role="alert"
          className="max-h-24 animate-fade-in overflow-y-auto text-balance wrap-anywhere text-destructive"
        >
          {error || 'Sign-in failed.'}
        </p>
      )}
    </div>
  );
}

const Column = ({ children }: { children: ReactNode }) => (
  <div className="flex min-h-44 w-64 flex-col gap-3 low:min-h-0">{children}</div>
);

/** An icon instead of an emoji, because many desktops have no font with a globe. It is as wide as a flag. */
const GLOBE = <Globe aria-hidden className="-mr-1 size-3.5" />;

interface RegionLoginPickerProps {
  methods: readonly RegionMethod[];
  selected: string;
  onSelect(methodId: string): void;
  disabled: boolean;
}

const RegionLoginPicker = ({ methods, selected, onSelect, disabled }: RegionLoginPickerProps) => (
  <div className="flex flex-col gap-1.5">
    <span className="text-xs font-medium text-muted-foreground">Region</span>
    <RichSelect
      mode="single"
      ariaLabel="Region"
      className="h-9"
      options={methods.map((method) => (method.hasFlag ? method : { ...method, icon: GLOBE }))}
      value={selected}
      onValueChange={onSelect}
      disabled={disabled}
    />
  </div>
);

export function SignInStep() {
  const { loginPhase, authMethods, ssoSupported, ssoOrgSelection, ssoPickInFlight } = useAuthStore();
  const [wantsApiKey, setWantsApiKey] = useState(false);
  const [picked, setPicked] = useState<Pick<RegionMethod, 'region'>>();
  // The agent's sign-in methods may be loaded again during a sign-in. Cancel must still end the one that was started.
  const [begun, setBegun] = useState<keyof typeof METHODS>();
  const isPending = loginPhase === 'pending';
  const methodKey = (isPending && begun) || (ssoSupported && !wantsApiKey ? 'sso' : 'apiKey');
  const method = METHODS[methodKey];
  const regions = offeredRegions(authMethods, method.plainMethodId);
  const chosen = regions.find(({ region }) => picked && region === picked.region) ?? regions[0];

  function start() {
    setBegun(methodKey);
    void method.start(chosen);
  }

  if (ssoOrgSelection) {
    return (
      <>
        <ProgressLine />
        <Column>
          <OrgSelectionPicker
            organizations={ssoOrgSelection.organizations}
            onSelect={(orgId) => void auth().ssoSelectOrg(orgId)}
            disabled={ssoPickInFlight}
          />
          <Button variant="outline" className="h-9" onClick={METHODS.sso.cancel}>
            Cancel
          </Button>
        </Column>
      </>
    );
  }

  return (
    <>
      <ProgressLine waiting={method.waiting} />
      <Column>
        {chosen && (
          <RegionLoginPicker
            methods={regions}
            selected={chosen.id}
            onSelect={(methodId) => setPicked(regions.find(({ id }) => id === methodId))}
            disabled={isPending}
          />
        )}
        {/* Never focus this automatically: it may appear while the user is typing, and the next space would press
            it. */}
        <Button
          variant={isPending ? 'outline' : 'default'}
          className="h-9"
          // The second click of a double click would cancel the sign-in that the first one started.
          onClick={({ detail }) => detail < 2 && (isPending ? method.cancel() : start())}
        >
          {isPending ? 'Cancel' : loginPhase === 'error' ? 'Retry' : method.action}
        </Button>
        {ssoSupported && (
          <Button
            variant="link"
            size="sm"
            className={cn('font-normal', isPending && 'invisible')}
            onClick={() => setWantsApiKey(!wantsApiKey)}
          >
            {method.otherMethod}
          </Button>
        )}
      </Column>
    </>
  );
}
