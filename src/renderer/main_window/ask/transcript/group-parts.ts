import { resolveToolCallStatuses, type TurnPart } from "../../../../../shared/agent/turn-parts.ts";

type Thought = Extract<TurnPart, { kind: "reasoning" }>;

/** Why nothing was done for which the person was asked first. */
type Refusal = "refused" | "unanswered";

export type ToolCall = Extract<TurnPart, { kind: "tool_call" }> & { readonly refusal?: Refusal };

type Step = Thought | ToolCall;

/** How the results of such calls begin. */
const REFUSALS: readonly (readonly [string, Refusal])[] = [
  ["HITL approval rejected", "refused"],
  ["HITL approval timed out", "unanswered"],
];

/** A text of the answer, or all that the assistant did before it went on writing. */
export type AnswerPiece =
  | { readonly kind: "text"; readonly id: string; readonly text: string }
  | { readonly kind: "steps"; readonly id: string; readonly steps: readonly Step[] };

/** Failures are told at the end of an answer. */
export function groupParts(parts: readonly TurnPart[]): readonly AnswerPiece[] {
  const pieces: AnswerPiece[] = [];
  const refusals = findRefusals(parts);
  for (const part of resolveToolCallStatuses(parts)) {
    const last = pieces.at(-1);
    if (part.kind === "text") {
      if (part.text.trim()) pieces.push({ kind: "text", id: part.partId, text: part.text });
    } else if (part.kind === "tool_call" || part.kind === "reasoning") {
      const refusal = part.kind === "tool_call" && refusals.get(part.toolCallId);
      const step: Step = refusal ? { ...part, refusal } : part;
      if (last?.kind === "steps") pieces[pieces.length - 1] = { ...last, steps: [...last.steps, step] };
      else pieces.push({ kind: "steps", id: part.partId, steps: [step] });
    }
  }
  return pieces;
}

/** By the ids of the calls. */
function findRefusals(parts: readonly TurnPart[]): ReadonlyMap<string, Refusal> {
  const refusals = new Map<string, Refusal>();
  for (const part of parts) {
    if (part.kind !== "tool_result") continue;
    const found = REFUSALS.find(([beginning]) => part.error?.startsWith(beginning));
    if (found) refusals.set(part.toolCallId, found[1]);
  }
  return refusals;
}
