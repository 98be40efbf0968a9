// Finds past conversations by what was said in them, whoever began them.
import type { SessionMeta, SessionScope } from '@/shared/types/session';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { makeSnippet } from '@/shared/utils/searchText';
import { harnessSessionsRoot } from '../harnessLog';
import { findDoc, loadCorpus } from './corpus';
import { parseQuery } from './query';
import { type RankedDoc, rankDocs } from './ranking';
import { inferScope, type SearchDoc } from './searchDoc';

interface SearchOptions {
  /** Replaces the folder of the harness's logs. */
  sessionsRoot?: string;
  now?: number;
  /** The application's own sessions, which hits are linked to. */
  metas: readonly SessionMeta[];
}

export async function searchSessions(
  text: string,
  limit: number,
  { sessionsRoot = harnessSessionsRoot(), now = Date.now(), metas }: SearchOptions,
): Promise<{ hits: SessionSearchHit[] }> {
  const query = parseQuery(text);
  if (query.terms.length + query.phrases.length === 0) return { hits: [] };
  const ranked = await rankDocs(await loadCorpus(sessionsRoot), query, now);
  const sessions = new Map(metas.map((meta) => [meta.acpSessionId, meta]));
  return {
    hits: ranked.slice(0, limit).map((found) => toHit(found, sessions.get(found.doc.harnessSessionId))),
  };
}

function toHit({ doc, matched }: RankedDoc, session: SessionMeta | undefined): SessionSearchHit {
  const patterns = matched.map(({ pattern }) => pattern);
  const part = doc.parts.find(({ normalized }) => patterns.some((pattern) => pattern.test(normalized)));
  return {
    tavrinSessionId: session?.id ?? null,
    harnessSessionId: doc.harnessSessionId,
    messageId: (part ?? doc.parts.at(-1))?.id ?? null,
    scope: session?.scope ?? inferScope(doc),
    title: doc.title,
    updatedAt: doc.lastTs ? new Date(doc.lastTs).toISOString() : null,
    matchedTerms: matched.map((needle) => needle.text),
    snippet: makeSnippet((part ?? doc.parts[0])?.text ?? '', patterns),
  };
}

export interface HarnessSessionInfo extends Pick<SearchDoc, 'harnessSessionId' | 'title' | 'cwd'> {
  scope: SessionScope;
}

export async function findHarnessSession(
  harnessSessionId: string,
  sessionsRoot = harnessSessionsRoot(),
): Promise<HarnessSessionInfo | null> {
  const doc = await findDoc(sessionsRoot, harnessSessionId);
  return doc && { harnessSessionId, title: doc.title, cwd: doc.cwd, scope: inferScope(doc) };
}

/** Reads the logs before the first search asks for them. */
export const warmSearchCache = (): Promise<unknown> => loadCorpus(harnessSessionsRoot());
