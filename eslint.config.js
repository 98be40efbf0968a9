// Lint rules: the usual ones, and the borders between the page and the main process.
import reactHooks from 'eslint-plugin-react-hooks';
import tseslint from 'typescript-eslint';

const forbid = (...patterns) => ({
  'no-restricted-imports': [
    'error',
    {
      patterns: patterns.map((group) => ({
        group: [group],
        message: 'This half must not reach the other; meet in shared/ or bridge/.',
      })),
    },
  ],
});

export default tseslint.config(
  { ignores: ['dist/', 'node_modules/', '.demo/'] },
  ...tseslint.configs.recommended,
  {
    rules: {
      '@typescript-eslint/no-unused-vars': [
        'error',
        { argsIgnorePattern: '^_', varsIgnorePattern: '^_', ignoreRestSiblings: true },
      ],
      '@typescript-eslint/consistent-type-imports': ['error', { fixStyle: 'inline-type-imports' }],
      'no-console': 'off',
    },
  },
  {
    files: ['ui/**'],
    plugins: { 'react-hooks': reactHooks },
    rules: { ...reactHooks.configs['recommended-latest']?.rules, ...forbid('@/main/*', '@/shell/*', 'node:*') },
  },
  { files: ['ui/**/*.test.*'], rules: forbid('@/shell/*') },
  { files: ['main/**'], rules: forbid('@/ui/*', '@/shell/chromium/*') },
  // The entry chooses the shell.
  { files: ['main/main.ts'], rules: forbid('@/ui/*') },
  {
    files: ['shared/**', 'bridge/**'],
    ignores: ['**/*.test.ts'],
    rules: forbid('@/main/*', '@/ui/*', '@/shell/*', 'node:*'),
  },
  // The bridge script stands on the shell's half of the page.
  { files: ['bridge/page/**'], rules: forbid('@/main/*', '@/ui/*', '@/shell/chromium/*', 'node:*') },
);
