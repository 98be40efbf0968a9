// Imports skills and MCP servers from other agent applications on this computer. The agent finds them and copies the
// ones that the user selects.
import { z } from 'zod';
import { type Handlers, on } from './registerHandler';
import type { IpcServices } from './services';

const filled = (name: string) => z.string().min(1, { message: `${name} must be a non-empty string` });

const applySchema = z.strictObject({
  selection: z.strictObject({
    skills: z.array(z.strictObject({ sourceAppId: filled('sourceAppId'), path: filled('path') })),
    mcpServers: z.array(z.strictObject({ sourceAppId: filled('sourceAppId'), name: filled('name') })),
  }),
});

export const importHandlers = ({ acpHandler, harnessMcpConfigService }: IpcServices): Handlers => ({
  importDiscover: () => acpHandler.importDiscover(),
  importInstalledSkills: () => harnessMcpConfigService.listInstalledSkillNames(),
  importApply: on(applySchema, ({ selection }) => acpHandler.importApply(selection)),
});
