// The user's skills, as the settings show them. The main process reports every change in their folder.
import { toast } from 'sonner';
import { create } from 'zustand';
import type { SkillSummary } from '@/shared/types/skills';
import { onlyUserInvocableSkills } from '@/shared/utils/skillCommands';
import { errorMessage } from '../errorMessage';
import { ipc } from '../ipc';

export interface SkillsState {
  skills: SkillSummary[];
  loading: boolean;
  loadError: string | null;
  searchQuery: string;
  refresh(): Promise<void>;
  syncFromWatcher(skills: readonly SkillSummary[]): void;
  setSearchQuery(query: string): void;
  /** Rejects after a failure, which the user has already been shown. */
  deleteSkill(dirName: string): Promise<void>;
  uploadFromComputer(): Promise<void>;
}

export const INITIAL_SKILLS_STATE = {
  skills: [] as SkillSummary[],
  loading: false,
  loadError: null,
  searchQuery: '',
} satisfies Partial<SkillsState>;

/** Increases with each change of the list, so that reads that began earlier are ignored. */
let listGeneration = 0;

/** Long enough to read several reasons. */
const FAILURE_MS = 10_000;

const showFailure = (title: string, description: string) =>
  toast.error(title, {
    description,
    descriptionClassName: 'max-h-50 overflow-y-auto whitespace-pre-line wrap-anywhere',
    duration: FAILURE_MS,
  });

export const useSkillsStore = create<SkillsState>()((set) => {
  const show = (skills: readonly SkillSummary[]) =>
    set({ skills: onlyUserInvocableSkills(skills), loading: false, loadError: null });

  async function readList(onFailure: (reason: string) => void): Promise<void> {
    const generation = ++listGeneration;
    try {
      const skills = await ipc.listSkills();
      if (generation === listGeneration) show(skills);
    } catch (error) {
      if (generation !== listGeneration) return;
      set({ loading: false });
      onFailure(errorMessage(error));
    }
  }

  return {
    ...INITIAL_SKILLS_STATE,

    async refresh() {
      set({ loading: true, loadError: null });
      await readList((loadError) => {
        set({ loadError });
        showFailure('Skills could not be loaded', loadError);
      });
    },

    syncFromWatcher(skills) {
      listGeneration++;
      show(skills);
    },

    setSearchQuery: (searchQuery) => set({ searchQuery }),

    async deleteSkill(dirName) {
      try {
        await ipc.deleteSkill(dirName);
      } catch (error) {
        showFailure('Skill deletion failed', errorMessage(error));
        throw error;
      }
      listGeneration++;
      set(({ skills }) => ({ skills: skills.filter((skill) => skill.dirName !== dirName), loading: false }));
    },

    async uploadFromComputer() {
      try {
        const { added, errors } = await ipc.uploadSkillsFromComputer();
        if (errors.length > 0) {
          const reasons = errors.map(({ path, message }) => `${path.split(/[\\/]/).at(-1)}: ${message}`);
          const title = `${errors.length} of ${errors.length + added.length} skills were not added`;
          showFailure(title, reasons.join('\n'));
        }
        if (added.length > 0)
          await readList((reason) => showFailure('Skills uploaded, but the list could not be refreshed', reason));
      } catch (error) {
        showFailure('Skill upload failed', errorMessage(error));
      }
    },
  };
});
