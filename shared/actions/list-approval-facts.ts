import type { ApprovalFact, ApprovalPayload } from "./approval-payload.ts";

/** For questions without any facts. */
export const VAGUE_QUESTION = "Kestrune can’t tell what exactly this concerns. Refuse it unless you know.";

/** What a card tells about the one thing that is about to happen, in the order in which people read it. */
export function listApprovalFacts({
  goes,
  affects,
  inputSummary = [],
  impact,
}: Omit<ApprovalPayload, "action">): readonly ApprovalFact[] {
  // "Thread Plans" says less than the fact that names it.
  const isTold = inputSummary.some(({ value }) => [affects, affects?.replace(/^\w+ /, "")].includes(value));
  return [
    ...(goes ? [goes] : []),
    ...(affects && !isTold ? [{ label: "Concerns", value: affects }] : []),
    ...inputSummary,
    ...(impact ? [{ label: "Effect", value: impact }] : []),
  ];
}
