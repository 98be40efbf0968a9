// Says that the MCP configuration file has an error, which only the user can fix.
import { Alert, AlertDescription } from '@/ui/foundation/kit/Alert';

export const ConfigError = ({ filePath, configError }: { filePath: string; configError: string | undefined }) =>
  configError && (
    <Alert variant="destructive">
      <AlertDescription className="font-semibold">Configuration error</AlertDescription>
      <AlertDescription>{configError}</AlertDescription>
      <AlertDescription className="text-muted-foreground">
        Writes are blocked until the file is corrected externally. You can edit{' '}
        <code className="font-mono text-xs">{filePath}</code> by hand, then click{' '}
        <strong className="font-semibold">Reload from disk</strong>.
      </AlertDescription>
    </Alert>
  );
