import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { useExternalFileOpenStore } from '@/ui/foundation/stores/externalFileOpenStore';
import { ExternalFileOpenDialog } from './ExternalFileOpenDialog';

afterEach(cleanup);

it('reveals the real name of a program that is disguised as a picture', () => {
  render(<ExternalFileOpenDialog />);
  act(() => useExternalFileOpenStore.setState({ pendingPath: '/work/cat\u202egpj.sh', pendingKind: 'file' }));
  expect(screen.getByRole('heading').textContent).toBe('Open cat\\u202egpj.sh');
  expect(screen.getByText('/work/cat\\u202egpj.sh')).toBeDefined();
});
