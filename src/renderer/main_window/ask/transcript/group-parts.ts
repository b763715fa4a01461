import { resolveToolCallStatuses, type TurnPart } from "../../../../../shared/agent/turn-parts.ts";

type Thought = Extract<TurnPart, { kind: "reasoning" }>;

/** Why nothing was done: what the person said when asked, or a rule. */
type Refusal = "refused" | "unanswered" | "forbidden";

export type ToolCall = Extract<TurnPart, { kind: "tool_call" }> & { readonly refusal?: Refusal };

type Step = Thought | ToolCall;

/** How the results of such calls begin. Assistants outside aren't told who refused. */
const REFUSALS: readonly (readonly [RegExp, Refusal])[] = [
  [/^HITL approval rejected/, "refused"],
  [/^HITL approval timed out/, "unanswered"],
  [/^(?:This call was denied\.|Vault access denied|Actor \S+ does not have access)/, "forbidden"],
  [/^(?:Action|Tool) \S+ (?:is blocked|is not available|can't be used in|reaches beyond)/, "forbidden"],
  [/^Action \S+ (?:was asked for datastores|denied by)/, "forbidden"],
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
    const { error = "" } = part;
    const found = REFUSALS.find(([beginning]) => beginning.test(error));
    if (found) refusals.set(part.toolCallId, found[1]);
  }
  return refusals;
}
