import { afterEach, expect, it, vi } from 'vitest';
import { buildHarnessEnv, buildSpawnTarget } from './harnessProcess';

afterEach(() => vi.unstubAllEnvs());

it('passes exactly one PATH to the agent and disables its update check', () => {
  vi.stubEnv('PATH', '/bin');
  expect(buildHarnessEnv({ path: '/mine', VEXEL_NO_UPDATE_CHECK: '0', KEY: 'k' }, '/node', 'linux')).toEqual({
    PATH: '/mine',
    KEY: 'k',
    VEXEL_NO_UPDATE_CHECK: '1',
  });
  expect(buildHarnessEnv({ PATH: '' }, '/node', 'win32')).toEqual({ Path: '', VEXEL_NO_UPDATE_CHECK: '1' });
  expect(buildHarnessEnv(undefined, '/node', 'linux').PATH).toBe('/bin:/node');
  vi.stubEnv('PATH', '');
  expect(buildHarnessEnv(undefined, '/node', 'darwin').PATH).toBe('/usr/bin:/bin:/node');
  expect(buildHarnessEnv(undefined, 'C:\\node', 'win32').Path).toBe('C:\\node');
});

it('keeps paths out of a Windows command line', () => {
  const command = 'C:\\my & tools\\VEXEL.CMD';
  const target = buildSpawnTarget(
    command,
    { isExperimental: true, additionalSkillsPaths: ['C:\\a', 'C:\\b'] },
    'win32',
  );
  expect(target).toMatchObject({
    command: 'cmd.exe',
    args: [
      '/d',
      '/s',
      '/v:off',
      '/c',
      '""%VEXEL_ACP_CMD_SHIM%" --mode acp --enable-experimental-features --additional-skill-paths "%VEXEL_ACP_SKILL_ROOT_0%" --additional-skill-paths "%VEXEL_ACP_SKILL_ROOT_1%""',
    ],
    env: { VEXEL_ACP_CMD_SHIM: command, VEXEL_ACP_SKILL_ROOT_0: 'C:\\a', VEXEL_ACP_SKILL_ROOT_1: 'C:\\b' },
  });
  expect(buildSpawnTarget('vexel.cmd', { additionalSkillsPaths: ['/a'] }, 'linux').args).toEqual([
    '--mode',
    'acp',
    '--additional-skill-paths',
    '/a',
  ]);
});
