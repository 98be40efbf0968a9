// The artifacts that the tool calls of a design session name.
import { extractStringArg } from '@/ui/components/markdown/fileReferences';
import type { SessionViewState, ToolCallState } from '@/ui/foundation/session/types';
import { isPickerArtifact, normalizeArtifactPath } from '@/ui/foundation/stores/artifactPaths';

const PATH_KEYS = ['path', 'file', 'filePath', 'target', 'uri', 'url'];

/** What a call deletes or empties is none of them, unless an argument names it too. */
function pathsOf({ diffs = [], args, locations }: ToolCallState): (string | undefined)[] {
  const written = diffs.filter(({ oldText, newText }) => !oldText || newText).map(({ path }) => path);
  return [...written, extractStringArg(args, PATH_KEYS), locations?.[0]?.path];
}

/** Each path once, in the order in which the session came to it. */
export function extractSessionArtifactPaths(toolCalls: SessionViewState['toolCalls']): string[] {
  const named = [...toolCalls.values()].flatMap(pathsOf).filter((path) => path !== undefined);
  return [...new Set(named.filter(isPickerArtifact).map(normalizeArtifactPath))];
}
