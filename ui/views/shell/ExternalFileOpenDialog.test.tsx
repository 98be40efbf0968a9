import { act, cleanup, render, screen } from '@testing-library/react';
import { afterEach, expect, it } from 'vitest';
import { useExternalFileOpenStore } from '@/ui/foundation/stores/externalFileOpenStore';
import { ExternalFileOpenDialog } from './ExternalFileOpenDialog';

afterEach(cleanup);

it('names a program as what it is, though its name is written to look like that of a picture', () => {
  render(<ExternalFileOpenDialog />);
  act(() => useExternalFileOpenStore.setState({ pendingPath: '/work/cat\u202egpj.sh', pendingKind: 'file' }));
  expect(screen.getByRole('heading').textContent).toBe('Open cat\\u202egpj.sh');
  expect(screen.getByText('/work/cat\\u202egpj.sh')).toBeDefined();
});
