// The user's skills for the agent.
import { z } from 'zod';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const deleteSchema = z.object({ dirName: z.string().min(1) });

export const skillHandlers = ({ skillsService }: IpcServices): Handlers => ({
  listSkills: () => skillsService.list(),
  uploadSkillsFromComputer: () => skillsService.uploadFromComputer(),
  deleteSkill: on(deleteSchema, ({ dirName }) => skillsService.delete(dirName)),
});
