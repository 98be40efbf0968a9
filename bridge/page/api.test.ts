import { expect, it } from 'vitest';
import type { MainEvent } from '@/bridge/events';
import type { PageChannels } from '@/shell/page/channels';
import { createVexelApi } from './api';

it('holds back events until the page is ready, and then delivers them to every part that has subscribed', async () => {
  const listeners: ((value: unknown) => void)[] = [];
  const subscribe = (_channel: string, listener: (value: unknown) => void) => {
    listeners.push(listener);
    return () => void listeners.splice(listeners.indexOf(listener), 1);
  };
  const vexel = createVexelApi({ subscribe } as unknown as PageChannels);
  const heard: string[] = [];
  const listen = (name: string) => vexel.onMessage(({ type }) => heard.push(`${name} ${type}`));
  listen('a');
  const leave = listen('b');
  listen('gone')();
  await Promise.resolve();
  expect(listeners).toEqual([]);
  vexel.startEvents();
  await Promise.resolve();
  const emit = () => listeners.forEach((listener) => listener({ type: 'notify' } as MainEvent));
  emit();
  leave();
  emit();
  expect(heard).toEqual(['a notify', 'b notify', 'a notify']);
});
