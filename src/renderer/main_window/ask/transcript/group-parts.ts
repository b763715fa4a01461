/*
 * Folds the flat parts of a turn into alternating texts and groups of steps. Refusals are first
 * gathered from the results by call id, then the parts are walked in order with their statuses
 * settled, and each refused call takes its refusal along.
 */
import { resolveToolCallStatuses, type TurnPart } from "../../../../../shared/agent/turn-parts.ts";
import { findRefusal, type Refusal } from "../../agents/find-refusal.ts";

type Thought = Extract<TurnPart, { kind: "reasoning" }>;

export type ToolCall = Extract<TurnPart, { kind: "tool_call" }> & { readonly refusal?: Refusal };

type Step = Thought | ToolCall;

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
      // A blank text is dropped before it can end a group: a thought, a blank text and a call make
      // one piece with two steps, under the thought's id.
      if (part.text.trim()) pieces.push({ kind: "text", id: part.partId, text: part.text });
    } else if (part.kind === "tool_call" || part.kind === "reasoning") {
      const refusal = part.kind === "tool_call" && refusals.get(part.toolCallId);
      const step: Step = refusal ? { ...part, refusal } : part;
      // The last piece is replaced by a longer copy and keeps its id, so the group stays the same
      // one while it grows.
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
    const refusal = findRefusal(part.error ?? "");
    if (refusal) refusals.set(part.toolCallId, refusal);
  }
  return refusals;
}
