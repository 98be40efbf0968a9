// Finds unused files, dependencies and exports. `npm run lint` runs this check.
export default {
  // Programs that are built or started by their path.
  entry: [
    'main/main.ts',
    'main/sessions/testing/searchLogs.ts',
    'main/sessions/testing/writeSessions.ts',
    'ui/main.tsx',
    'ui/components/markdown/mermaid/frame/main.ts',
    'ui/public/themeBoot.js',
    'bridge/page/bridge.ts',
    'shell/page/inside/inside.ts',
    'shell/page/testing/bridge.ts',
    'test/doubles/harness/main.ts',
    'test/doubles/api/main.ts',
    'test/doubles/connectors/main.ts',
    'test/doubles/feed/main.ts',
    'test/doubles/ingest/main.ts',
    'test/doubles/mcp/main.ts',
    'test/doubles/workspace/main.ts',
    // knip doesn't understand `exec` in the scripts of package.json.
    'scripts/start.mjs',
    'scripts/demo.mjs',
  ],
  ignoreExportsUsedInFile: true,
  treatConfigHintsAsErrors: true,
  ignoreFiles: [
    // Only the compiler reads these files.
    '**/*.d.mts',
  ],
  // The theme loads this package's font with url(), which knip doesn't notice.
  ignoreDependencies: ['country-flag-emoji-polyfill'],
  // These programs are used only if they are installed.
  ignoreBinaries: ['apt-get', 'openbox', 'rg', 'xdg-open', 'Xvfb'],
};
