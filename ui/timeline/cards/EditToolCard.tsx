// An edit by the agent: the changes in each file, or only the path until the agent has sent the changes.
import { withoutDiffMentions } from '@/shared/tools/toolContent';
import type { ToolDiff } from '@/shared/types/toolCall';
import { DiffCounts } from '@/ui/components/diff/DiffCounts';
import { diffTextsToFileModel, type FileDiffModel } from '@/ui/components/diff/lineDiff';
import {
  absoluteFileRefPath,
  countDiffLines,
  extractLineRange,
  extractPath,
  formatFileRef,
  resolveMentionToFileRef,
  stripCwdPrefix,
} from '@/ui/components/markdown/fileReferences';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { useDisplayCwd } from '../activeSession';
import { AnimatedCollapse } from '../controls/AnimatedCollapse';
import { ToolCallHeader } from '../controls/ToolCallHeader';
import {
  FileLink,
  FilePath,
  hasErrorText,
  ToolCallShell,
  ToolCallTitle,
  useDetailsToggle,
  type WorkCardProps,
} from './cardParts';
import { DiffRows } from './DiffRows';
import { ToolCallError } from './ToolCallIO';

interface EditProps extends Pick<WorkCardProps, 'onUserExpand'> {
  call: ToolCallState;
  cwd: string | undefined;
}

export function EditToolCard({ call, animate, onUserExpand }: WorkCardProps & { call: ToolCallState }) {
  const cwd = useDisplayCwd();
  const Body = call.diffs?.length ? ToolDiffBody : EditToolCallBody;
  return (
    <ToolCallShell animate={animate}>
      <Body call={call} cwd={cwd} onUserExpand={onUserExpand} />
    </ToolCallShell>
  );
}

/** Cached outside the card, which is rebuilt whenever its run of work expands or its session is shown again. */
const models = new WeakMap<ToolDiff, FileDiffModel>();

export function modelOf(diff: ToolDiff): FileDiffModel {
  const model = models.get(diff) ?? diffTextsToFileModel(diff.path, diff.oldText, diff.newText);
  models.set(diff, model);
  return model;
}

function ToolDiffBody(props: EditProps) {
  const { call } = props;
  const { diffs = [] } = call;
  return (
    <>
      <div className="flex flex-col gap-3">
        {diffs.map((diff, index) => (
          <FileDiff key={index} file={modelOf(diff)} {...props} />
        ))}
      </div>
      {hasErrorText(call) && <ToolCallError content={withoutDiffMentions(call.content, diffs)} />}
    </>
  );
}

function FileDiff({ file, call, cwd, onUserExpand }: EditProps & { file: FileDiffModel }) {
  const [open, toggle] = useDetailsToggle(onUserExpand);
  const path = stripCwdPrefix(file.path, cwd);
  const fileRef = resolveMentionToFileRef(path, undefined, cwd);
  return (
    <div className="flex flex-col">
      <ToolCallHeader open={open} onToggle={toggle} status={call.status}>
        <ToolCallTitle call={call} />
        <DiffCounts additions={file.additions} deletions={file.deletions} />
      </ToolCallHeader>
      {fileRef ? <FileLink fileRef={fileRef} text={path} cwd={cwd} /> : <FilePath path={path} />}
      <AnimatedCollapse open={open}>
        <DiffRows lines={file.lines} label={`Changes in ${path}`} />
      </AnimatedCollapse>
    </div>
  );
}

function EditToolCallBody({ call, cwd, onUserExpand }: EditProps) {
  const [open, toggle] = useDetailsToggle(onUserExpand);
  const counts = countDiffLines(call.content);
  const hasError = hasErrorText(call);
  return (
    <>
      <ToolCallHeader open={open} onToggle={toggle} status={call.status} expandable={hasError}>
        <ToolCallTitle call={call} />
        {counts && <DiffCounts additions={counts.added} deletions={counts.removed} />}
      </ToolCallHeader>
      <EditPathLink call={call} cwd={cwd} />
      {hasError && (
        <AnimatedCollapse open={open}>
          <ToolCallError content={call.content} />
        </AnimatedCollapse>
      )}
    </>
  );
}

function EditPathLink({ call: { args, locations }, cwd }: EditProps) {
  const path = extractPath(args, cwd);
  if (path === undefined) return null;
  const full = absoluteFileRefPath(args, locations, cwd);
  if (full === undefined) return <FilePath path={path} />;
  const range = extractLineRange(args, locations);
  return <FileLink fileRef={{ path: full, range }} text={formatFileRef(path, range)} cwd={cwd} />;
}
