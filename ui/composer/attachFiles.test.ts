import { expect, it, vi } from 'vitest';
import { testSession } from '@/ui/foundation/session/testing/testSession';
import { attachFiles } from './attachFiles';

it('never adds an empty image to the draft, but stores the files before it', async () => {
  const { id, store, session } = testSession();
  store.getState().setActiveSession(id);
  const onAttachFile = vi.fn(async ({ name }: File) => ({ path: name, content: '' }));
  const files = [new File(['1'], 'a.txt'), new File([], 'empty.png'), new File(['1'], 'b.txt')];
  const attaching = attachFiles(store, id, files, onAttachFile);
  expect(session().attachments.map(({ name }) => name)).toEqual(['a.txt']);
  await expect(attaching).rejects.toThrow('File is empty.');
  expect(session().attachments).toEqual([{ path: 'a.txt', content: '' }]);
  expect(onAttachFile).toHaveBeenCalledOnce();
});
