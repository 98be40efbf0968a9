// Numbers prompts, steers and unprompted turns in one sequence, so that two numbers show which came first.

/** A position in this sequence. The compiler rejects any other number, such as a time. */
export type TurnSeq = number & { readonly brand: 'TurnSeq' };

let last = 0;

export const nextTurnSeq = (): TurnSeq => ++last as TurnSeq;
