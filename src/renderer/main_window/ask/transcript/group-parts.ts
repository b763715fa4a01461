import { resolveToolCallStatuses, type TurnPart } from "../../../../../shared/agent/turn-parts.ts";

type Step = Extract<TurnPart, { kind: "tool_call" | "reasoning" }>;

export type ToolCall = Extract<TurnPart, { kind: "tool_call" }>;

/** A text of the answer, or all that the assistant did before it went on writing. */
export type AnswerPiece =
  | { readonly kind: "text"; readonly id: string; readonly text: string }
  | { readonly kind: "steps"; readonly id: string; readonly steps: readonly Step[] };

/** Failures are told at the end of an answer. */
export function groupParts(parts: readonly TurnPart[]): readonly AnswerPiece[] {
  const pieces: AnswerPiece[] = [];
  for (const part of resolveToolCallStatuses(parts)) {
    const last = pieces.at(-1);
    if (part.kind === "text") {
      if (part.text.trim()) pieces.push({ kind: "text", id: part.partId, text: part.text });
    } else if (part.kind === "tool_call" || part.kind === "reasoning") {
      if (last?.kind === "steps") pieces[pieces.length - 1] = { ...last, steps: [...last.steps, part] };
      else pieces.push({ kind: "steps", id: part.partId, steps: [part] });
    }
  }
  return pieces;
}
