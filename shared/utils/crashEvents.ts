// Redacts crash reports. Both sides pass every event through this before they send it.
import type { Breadcrumb, Event, StackFrame } from '@sentry/core';
import { redactDeep, redactFramePath, redactPaths } from './redactPaths';
import { isRecord } from './unknownValues';

/** Longer values in crash reports are truncated, because an error message may quote a whole file. */
export const MAX_ERROR_LENGTH = 10_000;

const SENSITIVE_BREADCRUMB_CATEGORIES = new Set(['acp', 'session', 'conversation', 'delivery', 'git']);

const BUILTIN_CONTEXT_KEYS = new Set([
  'os',
  'device',
  'app',
  'trace',
  'profile',
  'memory_snapshot',
  'renderer_memory',
  'organization',
]);

export const isBreadcrumbSafe = ({ category }: Breadcrumb): boolean =>
  !SENSITIVE_BREADCRUMB_CATEGORIES.has(category ?? '');

function redactFrame(frame: StackFrame): void {
  if (frame.abs_path) frame.abs_path = redactFramePath(frame.abs_path);
  if (frame.filename) frame.filename = redactFramePath(frame.filename);
  if (frame.context_line) frame.context_line = redactPaths(frame.context_line);
  if (frame.pre_context) frame.pre_context = frame.pre_context.map(redactPaths);
  if (frame.post_context) frame.post_context = frame.post_context.map(redactPaths);
}

function redactDebugImages(meta: Event['debug_meta']): void {
  for (const image of meta?.images ?? []) if (image.code_file) image.code_file = redactFramePath(image.code_file);
}

function redactBreadcrumb(crumb: Breadcrumb): Breadcrumb {
  if (crumb.message) crumb.message = redactPaths(crumb.message);
  redactDeep(crumb.data);
  return crumb;
}

function keepKnownContexts(contexts: Record<string, unknown>): void {
  for (const key of Object.keys(contexts)) if (!BUILTIN_CONTEXT_KEYS.has(key)) delete contexts[key];
  const { organization } = contexts;
  delete contexts.organization;
  if (isRecord(organization) && typeof organization.organizationId === 'string')
    contexts.organization = { organizationId: organization.organizationId };
}

/** Modifies the event in place, and never drops it. */
export function beforeSend<E extends Event>(event: E): E {
  for (const exception of event.exception?.values ?? []) {
    // The message of a syntax error quotes the text that could not be parsed.
    if (exception.type === 'SyntaxError') delete exception.value;
    if (exception.value) exception.value = redactPaths(exception.value);
    exception.stacktrace?.frames?.forEach(redactFrame);
  }
  redactDebugImages(event.debug_meta);
  if (event.message) event.message = redactPaths(event.message);
  if (event.breadcrumbs) event.breadcrumbs = event.breadcrumbs.filter(isBreadcrumbSafe).map(redactBreadcrumb);
  delete event.extra;
  if (event.contexts) keepKnownContexts(event.contexts);
  return event;
}
