/*
 * Keeps the choice whether finds of one document stand together, and reports how people use such
 * groups. Each exported function gathers the data of one event and hands it to `note`, which sends
 * it over the bridge without waiting for an answer.
 */
import { EmbeddingIpcChannel, HybridSearchEventType } from "../../../../shared/channels/embeddings.ts";
import { ask } from "../bridge/ask.ts";
import { remembered } from "../bridge/remembered.ts";
import { writeLog } from "../bridge/write-log.ts";
import type { Hit } from "./hits.ts";

/** Whether finds in the same document stand together, or each for itself. */
export const isGrouped = remembered("search-grouping", true);

export function changeGrouping(vaultId: string, groups: boolean): void {
  isGrouped.set(groups);
  const grouping = groups ? "documents" : "blocks";
  note(HybridSearchEventType.CLUSTER_AFFORDANCE_TOGGLE, { vaultId, grouping });
}

export function noteOpenedGroup(vaultId: string, { document }: Hit): void {
  const group = { vaultId, anchorSourceUid: document.sourceUid };
  note(HybridSearchEventType.CLUSTER_EXPAND, { ...group, isExpanded: true });
}

export function noteOpenedHit(vaultId: string, { document, sourceUid }: Hit): void {
  const hit = { anchorSourceUid: document.sourceUid, descendantSourceUid: sourceUid };
  note(HybridSearchEventType.CLUSTER_DESCENDANT_CLICK, { vaultId, ...hit });
}

/**
 * Returns nothing to wait for, so a failed request has to be caught here: it ends as a warning in
 * the log instead of as an unhandled rejection.
 */
function note(channel: string, data: object): void {
  ask(EmbeddingIpcChannel.PUBLISH_CLUSTER_EVENT, { channel, data }).catch((error: unknown) =>
    writeLog("warn", "The use of a group of matches is not noted", { error }),
  );
}
