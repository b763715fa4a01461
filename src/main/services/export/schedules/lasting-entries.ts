/*
 * Translates chosen entries between the numbers a vault gives its blocks and their source_uid,
 * which a schedule can keep. nameEntries goes from numbers to uids for storing, findEntries from
 * uids to current numbers for a run. Both look only within the config's datastore and count what
 * they don't find.
 */
import type { ScheduledExportConfig } from "../../../../../shared/exports/export-schedules.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ExportOrder } from "../runs/export-order.ts";
import { normalizeExportSelection } from "../selection/normalize-export-selection.ts";

interface ScheduledEntries {
  readonly exportConfig: ScheduledExportConfig;
  readonly entryUids?: readonly string[] | undefined;
}

export type FoundEntries = Pick<ExportOrder, "selection" | "missingEntries">;

const OF_DATASTORE = "datastore = (SELECT _id FROM datastore WHERE guid = ?)";
/**
 * Takes the JSON list first, then the datastore's guid. The key of json_each is the position in
 * the list, so ordering by it keeps the order of choice.
 */
const NAME = `
  SELECT source_uid AS uid FROM json_each(?) AS chosen CROSS JOIN block ON block._id = chosen.value
  WHERE ${OF_DATASTORE} ORDER BY chosen.key`;
const FIND = `
  SELECT block._id AS id FROM json_each(?) AS chosen CROSS JOIN block ON source_uid = chosen.value
  WHERE ${OF_DATASTORE} ORDER BY chosen.key`;

/** Names chosen entries by what outlasts the vault's numbers. Those that are named so already stay as they are. */
export function nameEntries(
  vault: QueryConnection,
  { exportConfig, entryUids }: ScheduledEntries,
): ScheduledEntries & { readonly missingCount: number } {
  const { datastoreId, selection } = exportConfig;
  const { blockIds = [] } = normalizeExportSelection(selection);
  // Returns the very same exportConfig, by which callers can tell that nothing was renamed.
  if (!selection || blockIds.length === 0) return { exportConfig, entryUids, missingCount: 0 };
  const named = vault.all<{ uid: string }>(NAME, JSON.stringify(blockIds), datastoreId);
  const { order, hierarchy } = selection;
  const lasting = { type: "block-ids", blockIds: [], order, hierarchy } as const;
  // If 7, 9 and 12 were chosen and 9 is gone, two uids are kept and missingCount is 1.
  return {
    exportConfig: { ...exportConfig, selection: lasting },
    entryUids: named.map(({ uid }) => uid),
    missingCount: blockIds.length - named.length,
  };
}

/** What is gone doesn't keep the others from going out. */
export function findEntries(
  vault: QueryConnection,
  { exportConfig, entryUids }: ScheduledEntries,
): FoundEntries {
  // Undefined means that no entries were named. An empty list goes on and selects none.
  if (!entryUids) return {};
  const { datastoreId, selection } = exportConfig;
  const found = vault.all<{ id: number }>(FIND, JSON.stringify(entryUids), datastoreId);
  const blockIds = found.map(({ id }) => id);
  const { order, hierarchy } = selection ?? {};
  return {
    selection: { type: "block-ids", blockIds, order, hierarchy, onMissing: "skip" },
    missingEntries: entryUids.length - blockIds.length,
  };
}
