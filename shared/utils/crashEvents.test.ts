import type { Event } from '@sentry/core';
import { expect, it } from 'vitest';
import { beforeSend } from './crashEvents';

const SECRET = '/home/ann/secret.txt';

it('removes paths, file contents and unknown contexts from an event, and keeps the rest', () => {
  const event: Event = {
    message: `cannot read ${SECRET}`,
    user: { id: 'u1' },
    tags: { channel: 'send' },
    exception: {
      values: [
        {
          type: 'Error',
          value: `no ${SECRET}`,
          stacktrace: {
            frames: [{ abs_path: SECRET, filename: '/opt/app/main.js', lineno: 3, pre_context: [`read('${SECRET}')`] }],
          },
        },
        { type: 'SyntaxError', value: `Unexpected token 'D', "Dear Ann" is not valid JSON` },
      ],
    },
    debug_meta: { images: [{ type: 'sourcemap', debug_id: 'd', code_file: '/opt/app/main.js' }] },
    breadcrumbs: [
      { category: 'git', message: 'commit' },
      { category: 'console', message: SECRET, data: { arguments: [{ at: SECRET }, 1] } },
      { message: 'plain' },
    ],
    extra: { prompt: 'hello' },
    contexts: {
      os: { name: 'Linux' },
      session: { title: 'x' },
      organization: { organizationId: 'o1', name: 'Acme' },
    },
  };
  expect(beforeSend(event)).toBe(event);
  expect(event).toEqual({
    message: 'cannot read <path>',
    user: { id: 'u1' },
    tags: { channel: 'send' },
    exception: {
      values: [
        {
          type: 'Error',
          value: 'no <path>',
          stacktrace: {
            frames: [
              {
                abs_path: '/home/<redacted>/secret.txt',
                filename: 'main.js',
                lineno: 3,
                pre_context: ["read('<path>')"],
              },
            ],
          },
        },
        { type: 'SyntaxError' },
      ],
    },
    debug_meta: { images: [{ type: 'sourcemap', debug_id: 'd', code_file: 'main.js' }] },
    breadcrumbs: [
      { category: 'console', message: '<path>', data: { arguments: [{ at: '<path>' }, 1] } },
      { message: 'plain' },
    ],
    contexts: { os: { name: 'Linux' }, organization: { organizationId: 'o1' } },
  });
  expect(beforeSend({ contexts: { organization: { organizationId: 7 } } })).toEqual({ contexts: {} });
});
