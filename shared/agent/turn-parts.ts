import { z } from "zod";

const place = {
  /** Unique within the execution. */
  partId: z.string(),
  executionId: z.string(),
  /** Orders the parts of one execution. */
  seq: z.int().nonnegative(),
  /** ISO-8601 text. */
  startedAt: z.string().optional(),
};

/** What the assistant wrote, thought, did or failed at in one turn, piece by piece. */
export const TurnPartSchema = z.discriminatedUnion("kind", [
  z.object({ kind: z.literal("text"), ...place, text: z.string() }),
  z.object({ kind: z.literal("reasoning"), ...place, text: z.string() }),
  z.object({
    kind: z.literal("tool_call"),
    ...place,
    toolCallId: z.string(),
    toolName: z.string(),
    args: z.record(z.string(), z.unknown()),
    status: z.enum(["pending", "success", "error"]),
  }),
  z.object({
    kind: z.literal("tool_result"),
    ...place,
    toolCallId: z.string(),
    success: z.boolean(),
    result: z.unknown().optional(),
    error: z.string().optional(),
  }),
  z.object({ kind: z.literal("error"), ...place, message: z.string() }),
]);
export type TurnPart = z.output<typeof TurnPartSchema>;

type PartOfKind<Kind extends TurnPart["kind"]> = Extract<TurnPart, { kind: Kind }>;

interface TextDelta {
  delta: string;
  /** Where in its part it stands: at the end unless something else is said. */
  offset?: number;
}

/** Adds to a text or a line of thought, or tells of one of the other parts. */
export type TurnPartEvent =
  | (Omit<PartOfKind<"text">, "text"> & TextDelta)
  | (Omit<PartOfKind<"reasoning">, "text"> & TextDelta)
  | Omit<PartOfKind<"tool_call">, "status">
  | PartOfKind<"tool_result">
  | PartOfKind<"error">;

/** By their ids, in the order in which they began. */
export type TurnPartState = Map<string, TurnPart>;

export function applyTurnPartEvent(state: TurnPartState, event: TurnPartEvent): void {
  const known = state.get(event.partId);
  const part = toPart(event, known);
  // What comes again stays where it was.
  state.set(event.partId, known ? { ...part, seq: known.seq } : part);
}

export function foldTurnPartEvents(events: readonly TurnPartEvent[]): TurnPart[] {
  const state: TurnPartState = new Map();
  for (const event of events) applyTurnPartEvent(state, event);
  return [...state.values()].sort((one, other) => one.seq - other.seq);
}

/** For showing a turn: each call tells itself how it ended, and its result is no part of its own. */
export function resolveToolCallStatuses(parts: readonly TurnPart[]): TurnPart[] {
  const results = parts.filter((part) => part.kind === "tool_result");
  const statuses = new Map(
    results.map(({ toolCallId, success }) => [toolCallId, success ? "success" : "error"] as const),
  );
  return parts
    .filter((part) => part.kind !== "tool_result")
    .map((part) =>
      part.kind === "tool_call" ? { ...part, status: statuses.get(part.toolCallId) ?? part.status } : part,
    );
}

function toPart(event: TurnPartEvent, known: TurnPart | undefined): TurnPart {
  switch (event.kind) {
    case "text":
    case "reasoning": {
      const { delta, offset, ...place } = event;
      const startedAt = known?.startedAt ?? event.startedAt;
      const written = known && "text" in known ? known.text : "";
      return { ...place, ...(startedAt && { startedAt }), text: written.slice(0, offset) + delta };
    }
    case "tool_call":
      return { ...event, status: "pending" };
    case "tool_result":
    case "error":
      return event;
    default:
      throw new Error(`Unhandled part event kind: ${(event as TurnPartEvent).kind}`);
  }
}
