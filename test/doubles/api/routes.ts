// The responses of the web API's double to authenticated callers.
import { ORGANIZATIONS } from '../harness/accountFile';

export interface Call {
  credential: 'apiKey' | 'token';
  /** The organization to which the credential gives access. */
  orgId: string;
  /** The values in the path for each "{name}". */
  params: Record<string, string>;
  query: URLSearchParams;
  body: string;
}

export type Answer = [status: number, json: unknown];

export const refuse = (status: number, message: string): Answer => [status, { message }];

export type Routes = Record<string, (call: Call) => Answer>;

export function page(items: unknown[], query: URLSearchParams): Answer {
  const from = Number(query.get('page.cursor') ?? 0);
  const to = from + Number(query.get('page.limit') ?? 20);
  return [200, { items: items.slice(from, to), nextPageCursor: to < items.length ? String(to) : '' }];
}

/** For paths that name an organization: the caller's credential must belong to it. */
export const ownOrganization =
  (answer: (call: Call) => Answer) =>
  (call: Call): Answer =>
    call.params.org === call.orgId ? answer(call) : refuse(404, 'No such organization');

export const USER = { id: 'user_robin', email: 'robin@harbor.example', username: 'robin', name: 'Robin Vale' };

export const ACCOUNT_ROUTES: Routes = {
  'GET /v1/me': () => [200, USER],

  'GET /v1/organizations': ({ credential }) =>
    credential === 'token' ? [200, { organizations: ORGANIZATIONS }] : refuse(403, 'A key knows one organization'),

  'GET /v1/organizations/{id}': ({ orgId, params }) =>
    params.id === orgId ? [200, ORGANIZATIONS.find(({ id }) => id === orgId)] : refuse(404, 'No such organization'),

  'POST /vandrel/v1beta/api-keys:verify': ({ credential, orgId }) =>
    credential === 'apiKey' ? [200, { organizationId: orgId }] : refuse(400, 'No API key was sent'),
};
