// Shows whether the agent uses the skills and settings in a project's folder, and lets the user allow it.
import { useQuery } from '@tanstack/react-query';
import { TriangleAlert } from 'lucide-react';
import type { PathTrustInfo } from '@/shared/acp/results';
import { HOME_PROJECT_ID } from '@/shared/types/project';
import { errorMessage, loggableError } from '@/ui/foundation/errorMessage';
import { ipc } from '@/ui/foundation/ipc';
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';
import { Button } from '@/ui/foundation/kit/Button';
import { queryClient } from '@/ui/foundation/queryClient';
import { USER_CONTENT } from '@/ui/foundation/telemetry/capture/testIds';
import { showToast } from '@/ui/foundation/toast';

/** There is no result for the default project, or if the agent can't answer. */
export function usePathTrust(projectId?: string) {
  const queryKey = ['projectTrust', projectId];
  const { data, isError } = useQuery(
    {
      queryKey,
      queryFn: () => ipc.checkProjectTrust({ projectId: projectId! }),
      enabled: projectId !== undefined && projectId !== HOME_PROJECT_ID,
    },
    queryClient,
  );
  return {
    result: isError ? undefined : data,
    async trust() {
      if (!projectId) return;
      try {
        const result = await ipc.trustProject({ projectId });
        // The result of a check that started earlier would be outdated.
        await queryClient.cancelQueries({ queryKey });
        queryClient.setQueryData(queryKey, result);
      } catch (error) {
        console.error('Failed to trust project paths', loggableError(error));
        showToast('error', errorMessage(error));
      }
    },
  };
}

const BLOCKED_COPY: Readonly<Record<PathTrustInfo['blocked'][number], string>> = {
  skills: "project-specific skills won't load",
  project_config: "project config won't be applied",
  pi_settings: "local project settings won't apply",
};

const listFormat = new Intl.ListFormat('en-US', { type: 'conjunction' });

const consequenceCopy = (blocked: PathTrustInfo['blocked']): string =>
  blocked.length > 0
    ? `${listFormat.format(blocked.map((item) => BLOCKED_COPY[item]))}.`
    : 'some actions might not be available.';

interface TrustWarningBannerProps {
  result?: PathTrustInfo;
  projectName: string;
  onTrust(): void;
}

export const TrustWarningBanner = ({ result, projectName, onTrust }: TrustWarningBannerProps) =>
  result &&
  !result.trusted && (
    <Alert variant="warning" className="mt-2 shrink-0 animate-fade-in rounded-xl px-4">
      <TriangleAlert aria-hidden />
      <AlertDescription>
        {`This project isn't trusted. While untrusted, ${consequenceCopy(result.blocked)}`}
      </AlertDescription>
      <Button variant="outline" size="xs" onClick={onTrust} className="col-start-2 mt-1 max-w-full justify-self-start">
        <span {...USER_CONTENT} className="truncate">{`Trust ${projectName}`}</span>
      </Button>
    </Alert>
  );
