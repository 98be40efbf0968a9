// Replaces each field of a valid JSON value in turn, at every depth, with wrong values. The results are text, because
// some are nested too deeply to create them as values.

const nested = (depth: number) => `${'{"a":['.repeat(depth / 2)}${']}'.repeat(depth / 2)}`;

/** Every field is replaced with each of these. Undefined removes it. The last value can't be converted to a string. */
const ALWAYS = [undefined, 'null', 'true', '{"toString":1}'];
/** Every field is also replaced with one value from each group, chosen at random. */
const RANDOM_GROUPS = [
  [
    '0',
    '-1',
    '0.5',
    '""',
    '"constructor"',
    '"__proto__"',
    '"\\ud800\\u0000%"',
    '[]',
    '[null]',
    '[[{}]]',
    '{}',
    'false',
  ],
  ['1e308', '1e999', `"${'huge '.repeat(10_000)}"`, `[${'7,'.repeat(5_000)}7]`],
  [nested(200), nested(10_000)],
];

/** Returns the wrong values for the next field. Without a seed, returns every wrong value. */
export function wrongValues(seed?: number): () => (string | undefined)[] {
  if (seed === undefined) return () => [...ALWAYS, ...RANDOM_GROUPS.flat()];
  let state = seed;
  const draw = (group: string[]) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return group[(state >>> 16) % group.length];
  };
  return () => [...ALWAYS, ...RANDOM_GROUPS.map(draw)];
}

/** Returns one JSON text for each wrong value. `$N` is replaced by its number, so that ids can differ. */
export function spoil(valid: object, values: ReturnType<typeof wrongValues>): string[] {
  return inside(valid, values).map((text, index) => text.replaceAll('$N', String(index)));
}

function inside(value: unknown, values: ReturnType<typeof wrongValues>): string[] {
  if (typeof value !== 'object' || value === null) return [];
  const members = Object.entries(value);
  const isList = Array.isArray(value);
  const withMember = (at: number, wrong: string | undefined) => {
    const parts = members.flatMap(([key, member], index) => {
      const text = index === at ? wrong : JSON.stringify(member);
      return text === undefined ? [] : [isList ? text : `${JSON.stringify(key)}:${text}`];
    });
    return isList ? `[${parts.join()}]` : `{${parts.join()}}`;
  };
  return members.flatMap(([, member], at) =>
    [...values(), ...inside(member, values)].map((wrong) => withMember(at, wrong)),
  );
}
