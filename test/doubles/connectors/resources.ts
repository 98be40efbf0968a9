// Fills a folder with the resources that connectors need from an installed application; the programs are test doubles.
import { mkdirSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { connectorId } from '@/shared/mcp/servers';

const skill = (name: string) =>
  `---\nname: ${name}\ndescription: Stands in for a skill of computer use\n---\n\nLook first.\n`;

/** `program` is the built double. The result is the value for VEXEL_TEST_CONNECTOR_RESOURCES. */
export function provideConnectorResources(dir: string, program: string): string {
  // `import()` works no matter whether Node.js loads the file as a CommonJS or as an ES module.
  const start = `#!/usr/bin/env node\nimport(${JSON.stringify(pathToFileURL(program).href)});\n`;
  const skills = ['', '-linux', '-macos', '-windows'].map((system) => connectorId('computer-use') + system);
  const files = {
    'mcp-servers/slack-wrapper/dist/index.js': start,
    'mcp-servers/google-workspace-server/dist/index.js': start,
    [`agent-desktop/${process.platform}-${process.arch}/agent-desktop`]: start,
    ...Object.fromEntries(skills.map((name) => [`connector-skills/computer-use/${name}/SKILL.md`, skill(name)])),
  };
  for (const [name, text] of Object.entries(files)) {
    mkdirSync(dirname(join(dir, name)), { recursive: true });
    writeFileSync(join(dir, name), text, { mode: 0o755 });
  }
  return dir;
}
