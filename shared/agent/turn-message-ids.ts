// The messages of a turn are named after its execution: one that is written again is still the same turn, and a window
// that shows the turn as it happens knows which messages tell it again.

export const questionIdOf = (executionId: string): string => `${executionId}:question`;

export const answerIdOf = (executionId: string): string => `${executionId}:answer`;

/** What a run has left that was stopped or failed. Another attempt may still bring the answer. */
export const unfinishedAnswerIdOf = (executionId: string): string => `${executionId}:unfinished-answer`;
