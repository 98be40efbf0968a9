// The fields of a remote server: its URL and its authentication.
import type { FocusEventHandler, ReactNode } from 'react';
import { Button } from '@/ui/foundation/kit/Button';
import { SelectField, STORED_PLACEHOLDER, TextField, TWO_COLUMNS } from './controls';
import type { UrlFormState } from './formState';
import { LABELS } from './labels';
import { AUTH_OPTIONS, OAUTH_GRANT_OPTIONS } from './options';
import { SecretRows } from './SecretRows';
import type { FormUpdates } from './useMcpServerForm';

const DEFAULT_REDIRECT_URI = 'http://localhost:19876/callback';
const AUTHENTICATION_LABEL = 'Authentication';
const CLIENT_ID_LABEL = 'Client id';
const POINTER_MS = 2000;

interface UrlFieldsProps {
  form: UrlFormState;
  update: FormUpdates['url'];
}

const InfoBox = ({ children }: { children: ReactNode }) => (
  <p className="rounded-lg bg-hover px-3 py-2 text-xs text-muted-foreground">{children}</p>
);

interface SecretFieldProps {
  label: string;
  noun: 'token' | 'secret';
  value: string;
  stored: boolean;
  onChange: (value: string) => void;
  onClear: () => void;
}

const SecretField = ({ noun, stored, onClear, ...field }: SecretFieldProps) => (
  <TextField
    {...field}
    type="password"
    placeholder={stored ? STORED_PLACEHOLDER : noun}
    action={
      stored && (
        <Button variant="outline" size="sm" className="h-8" onClick={onClear}>
          {`Clear stored ${noun}`}
        </Button>
      )
    }
  />
);

const BearerTokenFields = ({ form, update }: UrlFieldsProps) => (
  <SecretField
    label={LABELS.bearerToken}
    noun="token"
    value={form.bearerToken}
    stored={form.bearerTokenStored}
    // People copy the whole header, but the agent adds its first word itself.
    onChange={(typed) => update({ bearerToken: typed.replace(/^\s*(?:Bearer\s+)?/i, ''), bearerTokenClear: false })}
    onClear={() => update({ bearerToken: '', bearerTokenStored: false, bearerTokenClear: true })}
  />
);

const BearerEnvFields = ({ form, update }: UrlFieldsProps) => (
  <TextField
    label={LABELS.bearerTokenEnv}
    placeholder="MCP_BEARER_TOKEN"
    value={form.bearerTokenEnv}
    onChange={(bearerTokenEnv) => update({ bearerTokenEnv })}
  />
);

const OAuthFields = ({ form, update }: UrlFieldsProps) => (
  <>
    <InfoBox>
      <strong className="font-semibold text-foreground">OAuth 2.1 discovery.</strong> Vexel will register a client using
      standard OAuth 2.1 discovery protocols.
    </InfoBox>
    <div className={TWO_COLUMNS}>
      <SelectField
        label="Grant type"
        options={OAUTH_GRANT_OPTIONS}
        value={form.oauthGrantType}
        onChange={(oauthGrantType) => update({ oauthGrantType })}
      />
      <TextField
        label={CLIENT_ID_LABEL}
        value={form.oauthClientId}
        onChange={(oauthClientId) => update({ oauthClientId })}
      />
    </div>
    <TextField label="Scope (optional)" value={form.oauthScope} onChange={(oauthScope) => update({ oauthScope })} />
    <TextField
      label={LABELS.redirectUri}
      placeholder={DEFAULT_REDIRECT_URI}
      hint={`Set this when your OAuth app already has a redirect URI registered from another tool (e.g. Claude). Leave empty to use the default ${DEFAULT_REDIRECT_URI} and register that URI in your OAuth app instead.`}
      value={form.oauthRedirectUri}
      onChange={(oauthRedirectUri) => update({ oauthRedirectUri })}
    />
    <SecretField
      label="Client secret"
      noun="secret"
      value={form.oauthClientSecret}
      stored={form.oauthClientSecretStored}
      onChange={(oauthClientSecret) => update({ oauthClientSecret, oauthClientSecretClear: false })}
      onClear={() => update({ oauthClientSecret: '', oauthClientSecretStored: false, oauthClientSecretClear: true })}
    />
  </>
);

export const UrlServerFields = ({ form, update, onUrlBlur }: UrlFieldsProps & { onUrlBlur: FocusEventHandler }) => (
  <>
    <TextField
      label={LABELS.url}
      placeholder="https://example.com/mcp"
      value={form.url}
      onChange={(url) => update({ url })}
      onBlur={onUrlBlur}
    />
    <SelectField
      label={AUTHENTICATION_LABEL}
      options={AUTH_OPTIONS}
      value={form.authMode}
      onChange={(authMode) => update({ authMode })}
    />
    {form.authMode === 'auto' && (
      <InfoBox>When you save, Vexel will inspect the server and pick the right authentication flow.</InfoBox>
    )}
    {form.authMode === 'bearer' && <BearerTokenFields form={form} update={update} />}
    {form.authMode === 'bearer-env' && <BearerEnvFields form={form} update={update} />}
    {form.authMode === 'oauth' && <OAuthFields form={form} update={update} />}
  </>
);

export const UrlAdvancedFields = ({ form, update }: UrlFieldsProps) => (
  <SecretRows of="headers" rows={form.headers} onChange={(headers) => update({ headers })} />
);

/** Focuses the client id, or the authentication menu if that field is hidden. */
export function focusOAuthFields(within: HTMLElement | null): void {
  const labelled = (label: string) => within?.querySelector<HTMLElement>(`[aria-label="${label}"]`);
  const field = labelled(CLIENT_ID_LABEL) ?? labelled(AUTHENTICATION_LABEL);
  if (!field) return;
  field.scrollIntoView({ behavior: 'smooth', block: 'center' });
  field.focus({ preventScroll: true });
  const ring = { outline: '2px solid var(--accent)', outlineOffset: '2px' };
  field.animate([ring, ring], POINTER_MS);
}
