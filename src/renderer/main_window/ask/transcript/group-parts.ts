import { resolveToolCallStatuses, type TurnPart } from "../../../../../shared/agent/turn-parts.ts";

type Thought = Extract<TurnPart, { kind: "reasoning" }>;

export type ToolCall = Extract<TurnPart, { kind: "tool_call" }> & {
  /** By the person, who was asked first. */
  readonly isRefused?: boolean;
};

type Step = Thought | ToolCall;

/** How the result of a refused call begins. */
const REFUSAL = "HITL approval rejected";

/** A text of the answer, or all that the assistant did before it went on writing. */
export type AnswerPiece =
  | { readonly kind: "text"; readonly id: string; readonly text: string }
  | { readonly kind: "steps"; readonly id: string; readonly steps: readonly Step[] };

/** Failures are told at the end of an answer. */
export function groupParts(parts: readonly TurnPart[]): readonly AnswerPiece[] {
  const pieces: AnswerPiece[] = [];
  const refused = listRefusedCalls(parts);
  for (const part of resolveToolCallStatuses(parts)) {
    const last = pieces.at(-1);
    if (part.kind === "text") {
      if (part.text.trim()) pieces.push({ kind: "text", id: part.partId, text: part.text });
    } else if (part.kind === "tool_call" || part.kind === "reasoning") {
      const isRefused = part.kind === "tool_call" && refused.includes(part.toolCallId);
      const step: Step = isRefused ? { ...part, isRefused } : part;
      if (last?.kind === "steps") pieces[pieces.length - 1] = { ...last, steps: [...last.steps, step] };
      else pieces.push({ kind: "steps", id: part.partId, steps: [step] });
    }
  }
  return pieces;
}

const listRefusedCalls = (parts: readonly TurnPart[]): readonly string[] =>
  parts.flatMap((part) =>
    part.kind === "tool_result" && part.error?.startsWith(REFUSAL) ? [part.toolCallId] : [],
  );
