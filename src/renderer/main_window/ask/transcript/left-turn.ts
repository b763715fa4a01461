import type { Virtualizer } from "@tanstack/react-virtual";
import { findPosition, keepPosition } from "../../bridge/kept-positions.ts";
import type { Turn } from "./list-turns.ts";

/** What stood at the upper edge when a conversation was left. */
export interface LeftTurn {
  /** A message of the turn. */
  readonly at: string;
  /** How much of it was hidden, in pixels. */
  readonly hidden: number;
}

const nameOf = (threadId: string): string => `conversation ${threadId}`;

export const isTurnOf = ({ question, answer }: Turn, messageId: string): boolean =>
  question?.messageId === messageId || answer?.id === messageId;

/** Null for the end, undefined if the conversation wasn't read yet. */
export const findLeftTurn = (threadId: string): LeftTurn | null | undefined =>
  findPosition<LeftTurn | null>(nameOf(threadId));

export function keepTurn(
  threadId: string,
  turns: readonly Turn[],
  { scrollElement, getVirtualItemForOffset }: Virtualizer<HTMLDivElement, Element>,
  isAtEnd: boolean,
): void {
  const top = scrollElement?.scrollTop ?? 0;
  const row = getVirtualItemForOffset(top);
  const turn = row && turns[row.index];
  const at = turn?.question?.messageId ?? turn?.answer?.id;
  if (isAtEnd) keepPosition(nameOf(threadId), null);
  else if (at) keepPosition(nameOf(threadId), { at, hidden: top - row!.start } satisfies LeftTurn);
}
