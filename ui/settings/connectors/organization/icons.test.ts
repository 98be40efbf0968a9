import { expect, it } from 'vitest';
import { iconsByHost, orgConnectorIconUrl } from './icons';

const ICONS = new Map([
  ['https://mcp.harbour.example/v1/mcp', 'harbour.png'],
  ['https://mcp.ships.example', 'ships.png'],
  ['ships', 'odd.png'],
]);
const iconOf = (serverUri: string) => orgConnectorIconUrl(serverUri, ICONS, iconsByHost(ICONS));

it.each([
  ['  HTTPS://MCP.harbour.example/v1/mcp// ', 'harbour.png'],
  ['https://mcp.harbour.example:8443/sse?region=eu', 'harbour.png'],
  ['https://harbour.example/v1/mcp', undefined],
  ['Ships/', 'odd.png'],
  ['not an address', undefined],
])('finds the icon of %j', (serverUri, icon) => expect(iconOf(serverUri)).toBe(icon));

it('refuses a table that gives one host two icons', () => {
  const twofold = new Map([...ICONS, ['https://mcp.ships.example/v2', 'boats.png']]);
  expect(() => iconsByHost(twofold)).toThrow(
    'Conflicting org-connector icons for host mcp.ships.example: ships.png vs boats.png',
  );
});
