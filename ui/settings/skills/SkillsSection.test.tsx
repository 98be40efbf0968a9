import { act, cleanup, fireEvent, render, screen, within } from '@testing-library/react';
import { toast } from 'sonner';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import type { SkillInstallResult, SkillSummary } from '@/shared/types/skills';
import { VEXEL_TAVRIN_SKILL_PREFIX } from '@/shared/utils/skillCommands';
import { Dialog, DialogContent } from '@/ui/foundation/kit/Dialog';
import { INITIAL_SKILLS_STATE, useSkillsStore } from '@/ui/foundation/stores/skillsStore';
import { SkillsSectionHeader, SkillsSectionPanel } from './SkillsSection';

const main = vi.hoisted(() => ({
  listSkills: vi.fn<() => Promise<SkillSummary[]>>(),
  deleteSkill: vi.fn<(dirName: string) => Promise<void>>(),
  uploadSkillsFromComputer: vi.fn<() => Promise<SkillInstallResult>>(),
}));
vi.mock('@/ui/foundation/ipc', () => ({ ipc: main }));

const skill = (name: string, description = ''): SkillSummary => ({
  dirName: `team/${name}`,
  name,
  description,
  updatedAt: 0,
  skillFilePath: `/skills/team/${name}/SKILL.md`,
});
const rows = () =>
  screen
    .getAllByRole('row')
    .slice(1)
    .map((row) => row.firstChild?.textContent);
const step = (action: () => unknown) => act(async () => void action());
const press = (name: string, role = 'button') => step(() => fireEvent.click(screen.getByRole(role, { name })));
const shownFailure = () => {
  const [title, options] = vi.mocked(toast.error).mock.lastCall ?? [];
  return [title, options?.description];
};

beforeEach(() => {
  vi.resetAllMocks();
  vi.spyOn(toast, 'error');
  useSkillsStore.setState(INITIAL_SKILLS_STATE);
  main.listSkills.mockResolvedValue([skill('a', 'Sums up'), skill(`${VEXEL_TAVRIN_SKILL_PREFIX}own`), skill('B')]);
});
afterEach(cleanup);

async function show() {
  await step(() =>
    render(
      <Dialog open>
        <DialogContent aria-describedby={undefined}>
          <SkillsSectionHeader onClose={() => {}} />
          <SkillsSectionPanel />
        </DialogContent>
      </Dialog>,
    ),
  );
}
const search = (text: string) =>
  step(() => fireEvent.change(screen.getByLabelText('Search skills'), { target: { value: text } }));

it("lists the user's skills and finds them by any text in them", async () => {
  await show();
  expect(rows()).toEqual(['a', 'B']);
  for (const [text, found] of [
    [' SUMS ', ['a']],
    ['b', ['B']],
    ['team', ['a', 'B']],
    ['  ', ['a', 'B']],
    ['gone', []],
  ] as const) {
    await search(text);
    expect(rows()).toEqual(found);
  }
  screen.getByText('No matching skills.');
  await press('Clear search');
  expect(rows()).toEqual(['a', 'B']);
});

it('shows the latest list, not the result of an older request', async () => {
  let answer = (_skills: SkillSummary[]) => {};
  main.listSkills.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  await show();
  expect(screen.queryByText('No skills installed.')).toBeNull();
  await step(() => useSkillsStore.getState().syncFromWatcher([]));
  await step(() => answer([skill('old')]));
  screen.getByText('No skills installed.');
});

it('keeps the list if it can’t be loaded again, and doesn’t call it empty', async () => {
  main.listSkills.mockRejectedValue(new Error('EACCES'));
  await show();
  expect(shownFailure()).toEqual(['Skills could not be loaded', 'EACCES']);
  expect(screen.queryByText('No skills installed.')).toBeNull();
});

it('asks before deleting a skill, stays open until that is done, and allows another try', async () => {
  await show();
  await press('Delete a');
  let fail = (_error: Error) => {};
  main.deleteSkill.mockReturnValueOnce(new Promise((_resolve, reject) => (fail = reject)));
  await press('Delete');
  await step(() => fireEvent.keyDown(document.activeElement ?? document.body, { key: 'Escape' }));
  expect(screen.getByRole('button', { name: 'Deleting…' }).getAttribute('aria-disabled')).toBe('true');
  const question = within(screen.getByRole('dialog', { name: 'Delete skill' }));
  expect(question.queryByRole('button', { name: 'Close' })).toBeNull();
  await step(() => fail(new Error('EBUSY')));
  expect(shownFailure()).toEqual(['Skill deletion failed', 'EBUSY']);
  main.deleteSkill.mockResolvedValueOnce();
  await press('Delete');
  expect(main.deleteSkill.mock.calls).toEqual([['team/a'], ['team/a']]);
  expect(screen.queryByText('Delete skill')).toBeNull();
  expect(rows()).toEqual(['B']);
});

it('says which of the chosen skills were not added, and lists the others', async () => {
  await show();
  main.listSkills.mockResolvedValue([skill('a'), skill('new')]);
  main.uploadSkillsFromComputer.mockResolvedValue({
    added: ['new', 'a'],
    errors: [{ path: 'C:\\skills\\bad.md', message: 'Not a markdown file' }],
  });
  await step(() => fireEvent.keyDown(screen.getByRole('button', { name: 'Add' }), { key: 'Enter' }));
  await press('Upload from computer', 'menuitem');
  expect(shownFailure()).toEqual(['1 of 3 skills were not added', 'bad.md: Not a markdown file']);
  expect(rows()).toEqual(['a', 'new']);
});
