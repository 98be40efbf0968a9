// One count for prompts, runs that agents start by themselves, and steers: comparing two numbers tells which came first.

let last = 0;

export const nextTurnSeq = (): number => ++last;
