/** Why nothing was done: what the person said when asked, or a rule. */
export type Refusal = "refused" | "unanswered" | "forbidden";

export const REFUSALS: Readonly<Record<Refusal, string>> = {
  refused: "you refused it",
  unanswered: "nobody answered in time",
  forbidden: "not allowed",
};

/** How the errors of such calls begin. Assistants outside aren't told who refused. */
const BEGINNINGS: readonly (readonly [RegExp, Refusal])[] = [
  [/^HITL approval rejected/, "refused"],
  [/^HITL approval timed out/, "unanswered"],
  [/^(?:This call was denied\.|Vault access denied|Actor \S+ does not have access)/, "forbidden"],
  [/^(?:Action|Tool) \S+ (?:is blocked|is not available|can't be used in|reaches beyond)/, "forbidden"],
  [/^Action \S+ (?:was asked for datastores|denied by)/, "forbidden"],
];

/** Nothing for what has failed. */
export const findRefusal = (error: string): Refusal | undefined =>
  BEGINNINGS.find(([beginning]) => beginning.test(error))?.[1];
