// Shows what a report contains, including the redacted session files.
import { ChevronDown } from 'lucide-react';
import { type ReactNode, useEffect, useState } from 'react';
import type { UserProfile } from '@/shared/types/account';
import { beginningOf } from '@/shared/utils/truncate';
import { ipc } from '@/ui/foundation/ipc';
import { Collapsible, CollapsibleContent, CollapsibleTrigger } from '@/ui/foundation/kit/Collapsible';
import { loadRedactedSessionLogs, type TextAttachment } from './submitBugReport';

const MAX_PREVIEW_CHARS = 2000;

interface ReportContentsPanelProps {
  includeLogs: boolean;
  includeScreenshot: boolean;
}

export function ReportContentsPanel({ includeLogs, includeScreenshot }: ReportContentsPanelProps) {
  return (
    <aside aria-label="Report contents" className="flex min-w-0 flex-col gap-4 rounded-lg bg-code p-4 text-sm">
      <Part title="What gets sent">
        {includeScreenshot && <p>A screenshot of the app window</p>}
        {includeLogs ? <SessionLogs /> : <p className="text-muted-foreground">Session logs are not included.</p>}
      </Part>
      <AlwaysIncluded />
    </aside>
  );
}

const Part = ({ title, children }: { title: string; children: ReactNode }) => (
  <section className="flex flex-col gap-1.5">
    <h3 className="text-xs font-medium text-muted-foreground">{title}</h3>
    {children}
  </section>
);

/** Returns undefined while the value is loading, and "failed" if it can't be loaded. */
function useLoaded<Value>(load: () => Promise<Value>): Value | 'failed' | undefined {
  const [loaded, setLoaded] = useState<{ value: Value | 'failed' }>();
  useEffect(() => {
    let isGone = false;
    load().then(
      (value) => isGone || setLoaded({ value }),
      () => isGone || setLoaded({ value: 'failed' }),
    );
    return () => void (isGone = true);
  }, [load]);
  return loaded?.value;
}

const describeFiles = (count: number): string =>
  count === 1
    ? 'One file listing every step that ran in this session and how long it took.'
    : `${count} files listing every step that ran in this session and how long each took.`;

function SessionLogs() {
  const logs = useLoaded(loadRedactedSessionLogs);
  if (logs === undefined) return <p className="text-muted-foreground">Loading…</p>;
  if (logs === 'failed') return <p className="text-destructive">Could not load session logs.</p>;
  if (logs === null) return <p className="text-muted-foreground">No active session — no logs to attach.</p>;
  return (
    <>
      <p>{describeFiles(logs.length)} Messages and file contents are replaced by placeholders.</p>
      <div>
        {logs.map((file, index) => (
          <SessionFile key={file.filename} file={file} title={`Session file #${index + 1}`} />
        ))}
      </div>
    </>
  );
}

function previewOf(text: string): string {
  const beginning = beginningOf(text, MAX_PREVIEW_CHARS);
  if (beginning === text) return text;
  return `${beginning}\n… ${(text.length - beginning.length).toLocaleString()} more characters`;
}

const SessionFile = ({ file, title }: { file: TextAttachment; title: string }) => (
  <Collapsible>
    <CollapsibleTrigger>
      {title}
      <ChevronDown />
    </CollapsibleTrigger>
    <CollapsibleContent>
      <pre
        tabIndex={0}
        className="max-h-40 overflow-y-auto rounded-md border bg-surface p-2 font-mono text-xs wrap-anywhere whitespace-pre-wrap"
      >
        {previewOf(file.data)}
      </pre>
    </CollapsibleContent>
  </Collapsible>
);

const formatAccount = ({ email, name }: UserProfile): string => [name, email].filter(Boolean).join(', ');

const readAccountAndVersion = async () => ({
  profile: await ipc.getUserProfile().catch(() => undefined),
  version: await ipc.getAppVersion().catch(() => 'unknown'),
});

function AlwaysIncluded() {
  const known = useLoaded(readAccountAndVersion);
  if (!known || known === 'failed') return null;
  const { profile, version } = known;
  return (
    <Part title="Included with every report">
      <ul className="flex flex-col gap-1">
        <li className="wrap-anywhere">
          {profile?.email ? `Account ID: ${formatAccount(profile)}` : 'Anonymous device ID'}
        </li>
        <li>Tavrin version: {version}</li>
        <li>OS and device info</li>
        <li>
          App log files
          <span className="block text-xs text-pretty text-muted-foreground">
            Technical event logs: timings, errors, and metadata; no conversation or file contents.
          </span>
        </li>
      </ul>
    </Part>
  );
}
