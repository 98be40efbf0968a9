/** The column that contains composers and prompts, both before and after the first prompt. */
export const GUTTERED_COLUMN_CLASS = 'mx-auto flex w-full max-w-200 flex-col px-4';
