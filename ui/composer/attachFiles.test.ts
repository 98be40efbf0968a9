import { expect, it, vi } from 'vitest';
import { testSession } from '@/ui/foundation/session/testing/testSession';
import { attachFiles } from './attachFiles';

it.each([
  ['an empty image', [], 'File is empty.'],
  ['an image of which only the length has arrived', [Uint32Array.of(2_191_904)], 'The image arrived without its data.'],
])('never adds %s to the draft, but stores the files before it', async (_fault, data, problem) => {
  const { id, store, session } = testSession();
  store.getState().setActiveSession(id);
  const onAttachFile = vi.fn(async ({ name }: File) => ({ path: name, content: '' }));
  const files = [new File(['1'], 'a.txt'), new File(data, 'photo.png'), new File(['1'], 'b.txt')];
  const attaching = attachFiles(store, id, files, onAttachFile);
  expect(session().attachments.map(({ name }) => name)).toEqual(['a.txt']);
  await expect(attaching).rejects.toThrow(problem);
  expect(session().attachments).toEqual([{ path: 'a.txt', content: '' }]);
  expect(onAttachFile).toHaveBeenCalledOnce();
});
