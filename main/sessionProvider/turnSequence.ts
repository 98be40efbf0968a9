// Numbers prompts, steers, and the runs that agents start by themselves in one sequence, so that two numbers
// show which came first.

let last = 0;

export const nextTurnSeq = (): number => ++last;
