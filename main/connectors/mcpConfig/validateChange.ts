// Validates a change before the file is read. Messages contain names but never values, because values may be secrets.
import { z } from 'zod';
import type { HarnessMcpChange } from '@/shared/mcp/config';
import {
  classifyHarnessMcpServer,
  harnessMcpServerEnvelopeSchema,
  SECRET_MAP_KEYS,
  UNSAFE_RECORD_KEYS,
} from '@/shared/mcp/servers';
import { isFilledText, isRecord } from '@/shared/utils/unknownValues';

const MAX_NAME_LENGTH = 256;

const serverEntrySchema = harnessMcpServerEnvelopeSchema.extend({ url: z.string().min(1).optional() });

const isReserved = (name: string): boolean => UNSAFE_RECORD_KEYS.includes(name);

const isSafeName = (name: unknown): boolean =>
  isFilledText(name) && name.length <= MAX_NAME_LENGTH && !isReserved(name);

/** Returns the first problem, if there is one. */
export function validateChange(change: HarnessMcpChange): string | undefined {
  if (!isSafeName(change.id)) return 'invalid id: must be a non-empty, non-reserved string';
  if (change.op === 'remove') return undefined;
  return (
    entryProblem(change.server) ?? patchNameProblem('env', change.env) ?? patchNameProblem('header', change.headers)
  );
}

function entryProblem(entry: unknown): string | undefined {
  if (!isRecord(entry)) return 'server must be an object';
  const reserved = UNSAFE_RECORD_KEYS.find((key) => Object.hasOwn(entry, key));
  if (reserved) return `reserved server field name: ${reserved}`;
  for (const key of SECRET_MAP_KEYS) {
    const problem = entry[key] === undefined ? undefined : secretMapProblem(key, entry[key]);
    if (problem) return problem;
  }
  const issues = serverEntrySchema.safeParse(entry).error?.issues;
  if (issues) {
    return `invalid server entry: ${issues.map(({ path, message }) => `${path.join('.')}: ${message}`).join('; ')}`;
  }
  if (classifyHarnessMcpServer(entry) !== 'unsupported') return undefined;
  return 'server entry must have exactly one of `command` (stdio) or `url` (remote), not both or neither';
}

function secretMapProblem(key: string, map: unknown): string | undefined {
  if (!isRecord(map)) return `${key} must be an object of string entries`;
  if (Object.hasOwn(map, '__proto__')) return `reserved ${key} key: __proto__`;
  for (const [name, value] of Object.entries(map)) {
    if (isReserved(name)) return `reserved ${key} key: ${name}`;
    if (typeof value !== 'string') return `${key}.${name} must be a string`;
  }
  return undefined;
}

function patchNameProblem(kind: string, patches: { name: string }[] = []): string | undefined {
  const unsafe = patches.find(({ name }) => !isSafeName(name));
  return unsafe && `invalid ${kind} entry name: ${unsafe.name}`;
}
