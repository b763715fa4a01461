import type { QueryConnection } from "../../../../../database/connection/query-connection.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { isFromElsewhere } from "../../../pipeline/gate/places-of-entries.ts";
import { moveTempDbBlock } from "../blocks/local-ai-blocks.ts";
import { buildLocalAiTypeContainerSourceUid } from "../blocks/source-uids.ts";
import {
  LOCAL_AI_PARSER_VERSION,
  LOCAL_AI_PROJECTION_POLICY_VERSION,
  type LocalAiProfile,
} from "../local-ai-profile.ts";
import type { LocalAiSyncSurface } from "./sync-surface.ts";

interface StoredConversation {
  readonly id: number;
  readonly uid: string;
  readonly path: string;
  readonly containerUid: string;
}

const SELECT_CONVERSATIONS = `
  SELECT block._id AS id, block.source_uid AS uid, parent.source_uid AS containerUid,
    block.metadata ->> '$.original.sourceRelativePath' AS path
  FROM block JOIN block AS parent ON parent._id = block.container
  WHERE block.datastore = ? AND block.is_entry = 1
    AND block.metadata ->> '$.processed_data.blockType' = 'conversation' AND path IS NOT NULL
    AND NOT ${isFromElsewhere("block")}`;

const SELECT_BLOCKS = `
  WITH RECURSIVE part (id) AS (
    SELECT ? UNION ALL SELECT block._id FROM part CROSS JOIN block ON block.container = part.id
  )
  SELECT block.source_uid, block.content, block.ctime, block.mtime, block.structure_type, block.is_boundary,
    block.is_entry, parent.source_uid AS container, block.sequence, block.metadata
  FROM part CROSS JOIN block ON block._id = part.id JOIN block AS parent ON parent._id = block.container`;

/**
 * Learns from the vault what else only the cache would know. A datastore that was rebuilt from its packages has none, and the
 * assistants delete their logs after some weeks: without this, the next synchronisation would delete them here, too. The
 * same goes for logs that are there, but emptied by a crash or unreadable. All that are there are read anew. The logs of
 * another computer are none of these.
 */
export function restoreInventory(
  vault: QueryConnection,
  datastoreId: number,
  pluginId: LocalAiProfile["pluginId"],
  {
    datastoreGuid,
    inventory,
    skeleton,
  }: Pick<LocalAiSyncSurface, "datastoreGuid" | "inventory" | "skeleton">,
): void {
  const home = buildLocalAiTypeContainerSourceUid(pluginId, "conversations");
  for (const conversation of vault.all<StoredConversation>(SELECT_CONVERSATIONS, datastoreId)) {
    const { id, uid, path, containerUid } = conversation;
    const blocks = vault.all<TempDbBlock>(SELECT_BLOCKS, id).map((row) => {
      const block = toTempDbBlock(row);
      return block.source_uid === uid ? moveTempDbBlock(block, home) : block;
    });
    skeleton.replaceForFile(datastoreGuid, path, blocks);
    inventory.recordSuccess({
      datastoreGuid,
      normalizedRelativePath: path,
      family: "conversations",
      uidRoots: [uid],
      parserVersion: LOCAL_AI_PARSER_VERSION,
      projectionPolicyVersion: LOCAL_AI_PROJECTION_POLICY_VERSION,
      status: containerUid === home ? "imported" : "tombstoned",
    });
  }
}

function toTempDbBlock(row: TempDbBlock): TempDbBlock {
  return {
    ...row,
    id: 0,
    is_boundary: Boolean(row.is_boundary),
    is_entry: Boolean(row.is_entry),
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    additional_dates: "{}",
  };
}
