// Ranks the conversations that match a query. Rare words, matches in the title, recent activity and frequent matches
// raise the score.
import os from 'node:os';
import { periodicYield } from '@/main/core/periodicYield';
import { basenamePath } from '@/shared/utils/attachments';
import { normalizeSearchText } from '@/shared/utils/searchText';
import type { Needle } from './query';
import type { MessagePlace, SearchDoc, SearchPart } from './searchDoc';

const WEIGHTS = { coverage: 0.3, count: 0.1, title: 0.2, recency: 0.1, halfLifeDays: 14 };
const DAY_MS = 86_400_000;

/** What was found of one needle in one conversation. */
interface Finding {
  needle: Needle;
  /** The number of matches in the messages. */
  count: number;
  isInTitle: boolean;
}

export interface RankedDoc {
  doc: SearchDoc;
  score: number;
  occurrences: number;
  matched: Needle[];
  /** The first message with a match; undefined if only the title has one. */
  message?: MessagePlace;
}

const isFound = ({ count, isInTitle }: Finding): boolean => count > 0 || isInTitle;
const sumOf = <T>(items: readonly T[], value: (item: T) => number): number =>
  items.reduce((sum, item) => sum + value(item), 0);

/** Jumping from one possible match to the next is many times faster than running the pattern over the whole text. */
function countMatches({ normalized, isLiteral }: SearchPart, { countPattern, beginning }: Needle): number {
  const start = isLiteral ? beginning : '';
  let count = 0;
  for (let at = normalized.indexOf(start); at >= 0; at = normalized.indexOf(start, countPattern.lastIndex)) {
    countPattern.lastIndex = at;
    if (!countPattern.test(normalized)) break;
    count++;
  }
  return count;
}

/** Counts the needles in the messages of one conversation. */
export class NeedleCounter {
  readonly counts: number[];
  /** The first message with a match. */
  message?: MessagePlace;

  constructor(private readonly needles: readonly Needle[]) {
    this.counts = needles.map(() => 0);
  }

  add(parts: readonly SearchPart[]): void {
    let first: SearchPart | undefined;
    for (let index = 0; index < this.needles.length; index++) {
      const needle = this.needles[index]!;
      let sum = 0;
      for (const part of parts) {
        const count = countMatches(part, needle);
        if (count > 0 && (!first || part.start < first.start)) first = part;
        sum += count;
      }
      this.counts[index]! += sum;
    }
    // Don't keep the part itself, because its text would stay in memory.
    if (first) this.message ??= { id: first.id, start: first.start, end: first.end };
  }
}

interface Conversation {
  doc: SearchDoc;
  reader: NeedleCounter;
}

function findNeedles({ doc, reader }: Conversation, needles: readonly Needle[]): Finding[] {
  const title = normalizeSearchText(doc.title ?? '');
  // A word may also match the folder's name, unless it is the home directory, which says nothing about the
  // conversation.
  const folder = doc.cwd && doc.cwd !== os.homedir() ? basenamePath(doc.cwd) : '';
  const titleAndFolder = normalizeSearchText(`${title} ${folder}`);
  return needles.map((needle, index) => ({
    needle,
    count: reader.counts[index]!,
    isInTitle: needle.pattern.test(needle.isPhrase ? title : titleAndFolder),
  }));
}

/** Returns the best match first, and leaves out conversations without any. */
export async function rankDocs(
  conversations: readonly Conversation[],
  needles: readonly Needle[],
  now: number,
): Promise<RankedDoc[]> {
  const yieldIfDue = periodicYield();
  const found: { conversation: Conversation; findings: Finding[] }[] = [];
  for (const conversation of conversations) {
    const findings = findNeedles(conversation, needles);
    if (findings.some(isFound)) found.push({ conversation, findings });
    await yieldIfDue();
  }
  const weights = needles.map((_, index) => {
    const frequency = found.filter(({ findings }) => isFound(findings[index]!)).length;
    return Math.log((conversations.length + 1) / (frequency + 1)) + 1;
  });
  const ranked = found.map(({ conversation, findings }) => scoreDoc(conversation, findings, weights, now));
  const most = Math.log2(1 + ranked.reduce((max, { occurrences }) => Math.max(max, occurrences), 0));
  if (most > 0) for (const hit of ranked) hit.score += (WEIGHTS.count * Math.log2(1 + hit.occurrences)) / most;
  return ranked.sort((a, b) => b.score - a.score || b.occurrences - a.occurrences);
}

/** Leaves out the score for the number of matches, which depends on all other conversations. */
function scoreDoc(
  { doc, reader }: Conversation,
  findings: readonly Finding[],
  weights: readonly number[],
  now: number,
): RankedDoc {
  const coverage = sumOf(weights, (weight) => weight);
  const covered = findings.reduce((sum, finding, index) => sum + (isFound(finding) ? weights[index]! : 0), 0);
  const inTitle = findings.filter(({ isInTitle }) => isInTitle).length / findings.length;
  const ageInDays = Math.max(0, now - (doc.lastTs || now)) / DAY_MS;
  return {
    doc,
    score:
      (WEIGHTS.coverage * covered) / coverage +
      WEIGHTS.title * inTitle +
      WEIGHTS.recency * 0.5 ** (ageInDays / WEIGHTS.halfLifeDays),
    occurrences: sumOf(findings, ({ count }) => count),
    matched: findings.filter(isFound).map(({ needle }) => needle),
    message: reader.message,
  };
}
