// Shown if the agent that belongs to the installation is missing.
import { APP_NAME } from '@/shared/constants/app';
import { RootNotice, Verbatim } from './RootNotice';

export function HarnessStartupError({ expectedPath }: { expectedPath?: string }) {
  return (
    <RootNotice
      title={`${APP_NAME} installation is broken`}
      action="Reload"
      onAction={() => location.reload()}
      testId="harness-startup-error"
    >
      <p>The bundled Vexel harness is missing or damaged in this installation. Please reinstall {APP_NAME}.</p>
      {expectedPath && (
        <p className="text-muted-foreground">
          Expected path: <Verbatim>{expectedPath}</Verbatim>
        </p>
      )}
    </RootNotice>
  );
}
