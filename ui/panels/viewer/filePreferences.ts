// The user's preferences for each file of each session: which renderer shows it, and whether long lines wrap. They are
// kept in the page's local storage.
import { z } from 'zod';
import { create } from 'zustand';
import { ifUsable } from '@/shared/utils/tolerant';
import { keepStored, readStored } from '@/ui/foundation/storedRecord';
import { getAvailableRenderers, RENDERER_IDS, type RendererId } from '@/ui/components/workspace/fileKinds';

const STORAGE_KEY = 'vexel-file-preferences';

/** The keys are made with `preferenceKey`. */
type Preferences<T> = Readonly<Record<string, T | undefined>>;

interface FilePreferencesState {
  rendererPreferences: Preferences<RendererId>;
  wrapPreferences: Preferences<boolean>;
  setRendererPreference(sessionId: string, filePath: string, renderer: RendererId): void;
  setWrapPreference(sessionId: string, filePath: string, wrap: boolean): void;
}

const preferenceKey = (sessionId: string, filePath: string): string => `${sessionId}:${filePath}`;

const storedSchema = z.object({
  renderer: z.record(z.string(), ifUsable(z.enum(RENDERER_IDS))).catch({}),
  wrap: z.record(z.string(), ifUsable(z.boolean())).catch({}),
});

export const useFilePreferencesStore = create<FilePreferencesState>()((set, get) => {
  const { renderer: rendererPreferences = {}, wrap: wrapPreferences = {} } =
    readStored(STORAGE_KEY, storedSchema) ?? {};

  const update = (change: Partial<FilePreferencesState>): void => {
    const { rendererPreferences: renderer, wrapPreferences: wrap } = { ...get(), ...change };
    keepStored(STORAGE_KEY, { renderer, wrap });
    set(change);
  };

  return {
    rendererPreferences,
    wrapPreferences,
    setRendererPreference(sessionId, filePath, renderer) {
      const key = preferenceKey(sessionId, filePath);
      update({ rendererPreferences: { ...get().rendererPreferences, [key]: renderer } });
    },
    setWrapPreference(sessionId, filePath, wrap) {
      const key = preferenceKey(sessionId, filePath);
      update({ wrapPreferences: { ...get().wrapPreferences, [key]: wrap } });
    },
  };
});

/** A choice that the file no longer allows is ignored, but not deleted. */
export function selectRendererForFile(
  preferences: Preferences<RendererId>,
  sessionId: string,
  filePath: string,
  mimeType: string | null,
): RendererId {
  const available = getAvailableRenderers(filePath, mimeType);
  const chosen = preferences[preferenceKey(sessionId, filePath)];
  return chosen && available.includes(chosen) ? chosen : available[0]!;
}

export const selectWrapForFile = (
  preferences: Preferences<boolean>,
  sessionId: string,
  filePath: string,
  viewDefault: boolean,
): boolean => preferences[preferenceKey(sessionId, filePath)] ?? viewDefault;
