import { expect, it } from 'vitest';
import { useChatStore } from '@/ui/foundation/session/sessionStore';
import { stubBridge } from '@/ui/foundation/session/testing/testSession';
import { makeAttachHandler } from './attachFile';

it.each(['', '/home/me/empty.png'])('rejects an empty image: %j', async (path) => {
  const calls = stubBridge({ getPathForFile: () => path });
  const attach = makeAttachHandler(useChatStore, 's');
  await expect(attach(new File([], 'empty.png'), 'empty.png')).rejects.toThrow('File is empty.');
  expect(calls.map(([operation]) => operation)).toEqual(['getPathForFile']);
});
