import { questionIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import type { RunTools } from "../../tools/run-tools.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import type { ChatRunnerParts } from "./chat-runner-parts.ts";

interface Run {
  readonly executionId: string;
  readonly threadId: string;
}

const READING_TOOL = "vault.getDocument";
const MOST_ENTRIES = 10;

/**
 * Has a model see from the start what reads the entries of earlier questions, and answers their ids. That tool decides
 * whether they may still be read.
 */
export async function offerEarlierEntries(
  tools: RunTools,
  { executionId, threadId }: Run,
  { stores }: Pick<ChatRunnerParts, "stores">,
): Promise<readonly string[]> {
  if (!tools.catalog.getByActionId(READING_TOOL)) return [];
  const find = () =>
    stores.messageStore.listAttachedBlocks(threadId, {
      exceptOf: questionIdOf(executionId),
      limit: MOST_ENTRIES,
    });
  const blockIds =
    (await attemptStage(executionId, "Failed to look for entries of earlier questions", find)) ?? [];
  if (blockIds.length > 0) tools.load([READING_TOOL]);
  return blockIds;
}
