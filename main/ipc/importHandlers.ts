// Imports skills and MCP servers from other agent applications on this computer. The agent finds them and copies the
// ones that the user selects.
import { z } from 'zod';
import type { OperationName } from '@/bridge/operations';
import { registerHandler, registerPlainHandler, validate } from './registerHandler';
import type { IpcServices } from './services';

const filled = (name: string) => z.string().min(1, { message: `${name} must be a non-empty string` });

const applySchema = z.strictObject({
  selection: z.strictObject({
    skills: z.array(z.strictObject({ sourceAppId: filled('sourceAppId'), path: filled('path') })),
    mcpServers: z.array(z.strictObject({ sourceAppId: filled('sourceAppId'), name: filled('name') })),
  }),
});

export const registerImportHandlers = ({
  acpHandler,
  channels,
  harnessMcpConfigService,
}: IpcServices): OperationName[] => [
  registerPlainHandler(channels, 'importDiscover', () => acpHandler.importDiscover()),
  registerPlainHandler(channels, 'importInstalledSkills', () => harnessMcpConfigService.listInstalledSkillNames()),
  registerHandler(channels, 'importApply', (payload) =>
    acpHandler.importApply(validate('importApply', applySchema, payload).selection),
  ),
];
