// Finds the artifacts that are mentioned in the tool calls of a design session.
import { extractStringArg } from '@/ui/components/markdown/fileReferences';
import type { ToolCallState } from '@/ui/foundation/session/types';
import { isPickerArtifact, normalizeArtifactPath } from '@/ui/foundation/stores/artifactPaths';

const PATH_KEYS = ['path', 'file', 'filePath', 'target', 'uri', 'url'];

/** Excludes files that the call deletes or empties, unless an argument names them too. */
function pathsOf({ diffs = [], args, locations }: ToolCallState): (string | undefined)[] {
  const written = diffs.filter(({ oldText, newText }) => !oldText || newText).map(({ path }) => path);
  return [...written, extractStringArg(args, PATH_KEYS), locations?.[0]?.path];
}

/** Returns each path once, in the order of the tool calls. */
export function extractSessionArtifactPaths(toolCalls: readonly ToolCallState[]): string[] {
  const named = toolCalls.flatMap(pathsOf).filter((path) => path !== undefined);
  return [...new Set(named.filter(isPickerArtifact).map(normalizeArtifactPath))];
}
