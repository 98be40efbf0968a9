// The user's skills for the agent.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const deleteSchema = z.object({ dirName: z.string().min(1) });

export const registerSkillHandlers = ({ channels, skillsService }: IpcServices): OperationName[] => [
  registerPlainHandler(channels, 'listSkills', () => skillsService.list()),
  registerPlainHandler(channels, 'uploadSkillsFromComputer', () => skillsService.uploadFromComputer()),
  registerHandler(channels, 'deleteSkill', (payload) =>
    skillsService.delete(validate('deleteSkill', deleteSchema, payload).dirName),
  ),
];
