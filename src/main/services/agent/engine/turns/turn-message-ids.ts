// Made from the id of the execution, so that a turn that is written again is still the same turn.

export const questionIdOf = (executionId: string): string => `${executionId}:question`;

export const answerIdOf = (executionId: string): string => `${executionId}:answer`;

/** What a run has left that was stopped or failed. Another attempt may still bring the answer. */
export const unfinishedAnswerIdOf = (executionId: string): string => `${executionId}:unfinished-answer`;
