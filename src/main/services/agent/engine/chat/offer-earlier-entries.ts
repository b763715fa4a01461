import { questionIdOf } from "../../../../../../shared/agent/turn-message-ids.ts";
import { toReadingScope } from "../../../reading-scope/reading-scope.ts";
import { NOTHING_READS_ON } from "../../../vault-query/reading/tell-part.ts";
import { nameAttachedEntries } from "../threads/name-attached-entries.ts";
import { attemptStage } from "../turns/attempt-stage.ts";
import type { EarlierAttachmentParts, OfferedTools, WantedAnswer } from "./offer-earlier-attachments.ts";
import type { EarlierAttachments } from "./tell-earlier-attachments.ts";

const READING_TOOL = "vault.getDocument";
const MOST_ENTRIES = 100;

/** Names the entries of earlier questions to a model, and has it see from the start what reads them. */
export async function offerEarlierEntries(
  tools: OfferedTools,
  { executionId, threadId, vaultId, datastoreScope }: WantedAnswer,
  { stores, database }: EarlierAttachmentParts,
): Promise<EarlierAttachments> {
  const find = async () => {
    const exceptOf = questionIdOf(executionId);
    const ids = await stores.messageStore.listAttachedBlocks(threadId, { exceptOf, limit: MOST_ENTRIES });
    if (ids.length === 0) return [];
    return nameAttachedEntries(database.vault(vaultId), ids, toReadingScope(true, datastoreScope, vaultId));
  };
  const entries =
    (await attemptStage(executionId, "Failed to look for entries of earlier questions", find)) ?? [];
  const canRead = tools.hasTool(READING_TOOL);
  if (entries.length > 0 && canRead) tools.load([READING_TOOL]);
  return {
    names: entries.map(({ id, title }) => `${title} (rootId ${id})`),
    readsOn: NOTHING_READS_ON,
    howToRead: entries.length > 0 && canRead ? `entries with ${READING_TOOL}` : undefined,
  };
}
