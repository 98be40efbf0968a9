// The remote workspaces in the double of the web API: lists them, returns their addresses and tokens, and wakes them.
import { addressOf, issueWorkspaceToken, wake, type Workspace, workspaces } from '../workspace/shared';
import { type Answer, type Call, ownOrganization, page, refuse, type Routes, USER } from './routes';
import { readScript } from './script';

/** The script can add more workspaces, so that there are several pages. */
const listed = (): Workspace[] => {
  // Numbered from 1: a setting of 2 adds `berth-1` and `berth-2` after the existing workspaces.
  const berths = Array.from({ length: readScript().workspaces ?? 0 }, (_, index) => index + 1);
  return [...workspaces(), ...berths.map((n) => ({ id: `berth-${n}`, description: `Berth ${n}`, status: 'ACTIVE' }))];
};

/**
 * Checks the organization first and then looks up the workspace, so `answer` only receives one
 * that is listed. Both failures give a 404.
 */
const withWorkspace = (answer: (workspace: Workspace) => Answer) =>
  ownOrganization(({ params }: Call) => {
    const found = listed().find(({ id }) => id === params.workspace);
    return found ? answer(found) : refuse(404, 'No such workspace');
  });

const LIST = '/vandrel/v1beta/organizations/{org}/workspaces';

/**
 * Listing with a different or missing `creatorId` gives an empty page, not an error.
 */
export const WORKSPACE_ROUTES: Routes = {
  [`GET ${LIST}`]: ownOrganization(({ query }) => page(query.get('creatorId') === USER.id ? listed() : [], query)),

  [`POST ${LIST}/{workspace}:resume`]: withWorkspace(({ id, status }) => {
    // This refusal carries a reason that a client can tell apart from other 400 responses. The
    // workspaces added by the script are always active, so resuming them ends here.
    if (status === 'ACTIVE') {
      return [400, { message: 'The request was refused', details: [{ reason: 'WORKSPACE_NOT_SUSPENDED' }] }];
    }
    if (status !== 'SUSPENDED') return refuse(400, `The workspace is ${status}`);
    wake(id);
    return [200, {}];
  }),

  [`GET ${LIST}/{workspace}`]: withWorkspace((workspace) => [200, { ...workspace, uri: addressOf(workspace.id) }]),

  'POST /vandrel/v1beta/workspace-tokens:exchange': ({ body }) => {
    const { workspaceId } = JSON.parse(body) as { workspaceId?: string };
    // This path names no organization, so the id from the body is checked here. A missing id
    // matches nothing, which is why the assertion below holds.
    if (!listed().some(({ id }) => id === workspaceId)) return refuse(404, 'No such workspace');
    // 15 minutes from now, in milliseconds: 15 * 60,000 = 900,000.
    const expireTime = new Date(Date.now() + 15 * 60_000).toISOString();
    return [200, { token: issueWorkspaceToken(workspaceId!), expireTime }];
  },
};
