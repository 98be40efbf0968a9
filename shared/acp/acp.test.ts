import { pathToFileURL } from 'node:url';
import { describe, expect, it } from 'vitest';
import { fileUriToPath } from '@/shared/utils/filePaths';
import { readCurrentModel, readModels, readPermissionModes } from './configOptions';
import { canonicalizeArtifactUri } from './content';
import { readVendorNotification } from './notifications';
import {
  importDiscoverySchema,
  listResourcesResultSchema,
  ssoAwaitResultSchema,
  ssoBeginResultSchema,
} from './results';
import { EXT_AGENT_ACTIVITY_NOTIFICATION, EXT_BACKGROUND_RUN_END_NOTIFICATION } from './vendor';

describe('response schemas', () => {
  const begin = {
    requestId: 'r',
    authorizeUrl: 'https://example.test/authorize?x=1',
    expiresAt: '2030-01-01T00:00:00.5Z',
  };
  it.each([
    ['an https address', begin, true],
    ['a file address', { ...begin, authorizeUrl: 'file:///etc/passwd' }, false],
    ['a script address', { ...begin, authorizeUrl: 'javascript:alert(1)' }, false],
    ['a time with an offset', { ...begin, expiresAt: '2030-01-01T00:00:00+02:00' }, false],
  ])('validate a sign-in response with %s', (_, answer, accepted) => {
    expect(ssoBeginResultSchema.safeParse(answer).success).toBe(accepted);
  });

  it('reject an empty list of organizations', () => {
    expect(ssoAwaitResultSchema.safeParse({ status: 'org_selection_required', organizations: [] }).success).toBe(false);
  });

  it('drop an invalid resource but keep the list, and ignore an unknown policy', () => {
    const { resources } = listResourcesResultSchema.parse({
      resources: [{ enabled: true }, { id: 'a', enabled: true, orgPolicy: 'MAYBE', extra: 1 }],
    });
    expect(resources).toEqual([{ id: 'a', enabled: true, orgPolicy: undefined, extra: 1 }]);
  });

  it('drop fields that a closed record does not define', () => {
    expect(importDiscoverySchema.parse({ apps: [], more: 1 })).toEqual({ apps: [] });
  });
});

it('reads models and modes from configuration options, including grouped ones', () => {
  const thinking = { availability: 'multiple', levels: ['low', 'high'], currentValue: 'low' };
  const options = [
    {
      id: 'model',
      type: 'select',
      currentValue: 'p/a',
      options: [{ group: 'g', name: 'G', options: [{ value: 'p/a', name: 'A', _meta: { vexel: { thinking } } }] }],
    },
    {
      id: 'mode',
      type: 'select',
      currentValue: 'plan',
      options: [
        { value: 'plan', name: 'Plan' },
        { value: 'newer', name: 'Newer' },
      ],
    },
  ];
  expect(readModels(options)).toEqual([{ modelId: 'p/a', name: 'A', thinking }]);
  expect(readCurrentModel(options)).toBe('p/a');
  expect(readPermissionModes(options)).toEqual([{ id: 'plan', name: 'Plan' }]);
  expect([readModels([]), readCurrentModel(undefined)]).toEqual([undefined, null]);
});

it('gives each file the same URI, whichever way its path is written', () => {
  for (const path of ['/tmp/a b/ü#1 (2)&c.txt', '/tmp/100%.md']) {
    const uri = canonicalizeArtifactUri(path);
    expect(canonicalizeArtifactUri(pathToFileURL(path).href)).toBe(uri);
    expect(canonicalizeArtifactUri(uri)).toBe(uri);
    expect(canonicalizeArtifactUri(`file://${path}`)).toBe(uri);
    expect(fileUriToPath(uri)).toBe(path);
  }
  expect(canonicalizeArtifactUri('C:\\Users\\a b.txt')).toBe('file:///C:/Users/a%20b.txt');
  expect(canonicalizeArtifactUri('https://example.test/a b')).toBe('https://example.test/a b');
});

it('reads notifications, and accepts the end of a run without a reason', () => {
  const activity = { sessionId: 's', kind: 'compaction_start', reason: 'manual' };
  const method = EXT_AGENT_ACTIVITY_NOTIFICATION;
  expect(readVendorNotification(method, activity)).toEqual({ method, params: activity });
  expect(readVendorNotification(method, { ...activity, kind: 'summarization_retry_attempt_start' })).toBeUndefined();
  expect(readVendorNotification('toString', activity)).toBeUndefined();
  expect(readVendorNotification(EXT_BACKGROUND_RUN_END_NOTIFICATION, { sessionId: 's' })).toMatchObject({
    params: { stopReason: 'end_turn' },
  });
});
