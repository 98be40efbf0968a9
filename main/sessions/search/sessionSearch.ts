// Finds past conversations by their messages, including those that were started outside the application.
import type { SessionMeta, SessionScope } from '@/shared/types/session';
import type { SessionSearchHit } from '@/shared/types/sessionSearch';
import { makeSnippet } from '@/shared/utils/searchText';
import { sessionDisplayTitle } from '@/shared/utils/sessions';
import { harnessSessionsRoot } from '../harnessLog';
import { findDoc, readCorpus, readText, warmCorpus } from './corpus';
import { makeNeedles, parseQuery } from './query';
import { NeedleCounter, type RankedDoc, rankDocs } from './ranking';
import { inferScope, type SearchDoc } from './searchDoc';

interface SearchOptions {
  /** Replaces the folder of the agent's logs. */
  sessionsRoot?: string;
  now?: number;
  /** The application's own sessions, to which the results are linked. */
  metas: readonly SessionMeta[];
}

export async function searchSessions(
  text: string,
  limit: number,
  { sessionsRoot = harnessSessionsRoot(), now = Date.now(), metas }: SearchOptions,
): Promise<{ hits: SessionSearchHit[] }> {
  const needles = makeNeedles(parseQuery(text));
  if (needles.length === 0) return { hits: [] };
  const conversations = await readCorpus(sessionsRoot, () => new NeedleCounter(needles));
  const ranked = await rankDocs(conversations, needles, now);
  const sessions = new Map(metas.map((meta) => [meta.acpSessionId, meta]));
  const best = ranked.slice(0, limit);
  return { hits: best.map((found) => toHit(found, sessions.get(found.doc.harnessSessionId))) };
}

function toHit({ doc, matched, message }: RankedDoc, session: SessionMeta | undefined): SessionSearchHit {
  const quoted = message ?? doc.first;
  // This is a slice that would keep the whole message in memory, so it is copied below.
  const snippet = makeSnippet(
    quoted ? readText(doc.file, quoted) : '',
    matched.map(({ pattern }) => pattern),
  );
  return {
    tavrinSessionId: session?.id ?? null,
    harnessSessionId: doc.harnessSessionId,
    messageId: (message ?? doc.last)?.id ?? null,
    scope: session?.scope ?? inferScope(doc),
    title: session?.title || sessionDisplayTitle(doc.title),
    updatedAt: doc.lastTs ? new Date(doc.lastTs).toISOString() : null,
    matchedTerms: matched.map((needle) => needle.text),
    snippet: Buffer.from(snippet).toString(),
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

/** Reads the logs before the first search needs them. */
export const warmSearchCache = (): Promise<unknown> => warmCorpus(harnessSessionsRoot());
