import type { AgentMessage } from "../../messages/agent-message.ts";
import { isBefore, type MessagePosition } from "../message-position.ts";
import { type BackwardReading, readBackwards } from "../read-backwards.ts";
import { endOf, type SummaryCheckpoint } from "./summary-checkpoint.ts";
import type { SummaryCheckpointStore } from "./summary-checkpoint-store.ts";

export interface TrimmedPrefix {
  /** A summary from the conversation's first message on. */
  readonly continues?: SummaryCheckpoint;
  /** All that follows it, or everything; the oldest first. */
  readonly messages: readonly AgentMessage[];
}

export interface PrefixRequest extends Omit<BackwardReading, "before"> {
  readonly checkpoints: Pick<SummaryCheckpointStore, "listReadyForHydration">;
  readonly before: MessagePosition;
  /** How many messages there are before it. */
  readonly trimmedCount: number;
}

/** What a new summary has to cover. Messages that have a summary already are not read again. */
export async function readTrimmedPrefix({
  checkpoints,
  trimmedCount,
  ...reading
}: PrefixRequest): Promise<TrimmedPrefix> {
  const ready = await checkpoints.listReadyForHydration({ threadId: reading.threadId });
  const earlier = ready.filter((checkpoint) => isBefore(endOf(checkpoint), reading.before));
  const messages: AgentMessage[] = [];
  for await (const message of readBackwards(reading)) {
    const continues = earlier.find(
      (checkpoint) =>
        checkpoint.coveredEndMessageId === message.id &&
        checkpoint.coveredMessageCount + messages.length === trimmedCount,
    );
    if (continues) return { continues, messages: messages.reverse() };
    messages.push(message);
  }
  return { messages: messages.reverse() };
}
