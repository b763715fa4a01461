/*
 * Sums up the sizes that an import recorded for files left in their place, without looking at the
 * disk. A request names blocks or a datastore directly, or brings selectors that are first
 * resolved into both. Every path ends in a query built on the same conditions, so the totals can
 * be compared.
 */
import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import type { MeasuredFiles, MeasureFilesRequest } from "../../../../../shared/exports/export-requests.ts";
import type { ExportSelector } from "../../../../../shared/exports/export-selector.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { READS_EVERYTHING } from "../../reading-scope/reading-scope.ts";
import { resolveSelection } from "../../source-selection/queries/resolve-selection.ts";

/** What the system shows as one file but is a folder is not exported. */
const SIZES = `
  SELECT IFNULL(SUM(metadata ->> '$.entity.properties.size_bytes'), 0) AS bytes FROM block
  WHERE is_entry = 1 AND instr(metadata, '"scheme":"system"') AND metadata ->> '$.isPackageBundle' IS NULL`;
/**
 * Takes the guid of one datastore, whereas the next query takes a JSON list of their numeric ids.
 */
const OF_DATASTORE = `${SIZES} AND datastore = (SELECT _id FROM datastore WHERE guid = ?)`;
const OF_DATASTORES = `${SIZES} AND datastore IN (SELECT value FROM json_each(?))`;
/** Notes bring along what they show. */
const OF_BLOCKS = `
  WITH RECURSIVE chosen (id) AS (
    SELECT value FROM json_each(?) UNION SELECT _id FROM chosen JOIN block ON block.container = chosen.id
  ), shown (id) AS (
    SELECT file._id FROM chosen CROSS JOIN block AS note ON note._id = chosen.id AND instr(note.metadata, '"target_uid"')
    CROSS JOIN json_each(note.metadata, '$.component_entities') AS entity
    CROSS JOIN block AS file ON file.datastore = note.datastore
      AND file.source_uid = entity.value ->> '$.entity_properties.target_uid'
    WHERE entity.value ->> '$.relationship' = 'embedded'
  ) ${SIZES} AND _id IN (SELECT id FROM chosen UNION SELECT id FROM shown)`;

/** How large the files are that an import has left in their place, as of then. To be done in a thread. */
export function measureFilesInPlace(
  vault: QueryConnection,
  { vaultId, ...request }: MeasureFilesRequest & { readonly vaultId: string },
): MeasuredFiles {
  const ofBlocks = (ids: readonly number[]) => vault.get<MeasuredFiles>(OF_BLOCKS, JSON.stringify(ids))!;
  if ("selectors" in request) {
    const picked = findPicked(vault, vaultId, request.selectors);
    const ids = picked.flatMap(({ blockId }) => blockId ?? []);
    // An item without a block stands for its whole datastore. That needs no search for shown
    // files, since a shown file lies in the same datastore as its note and is summed anyway.
    const wholes = picked.flatMap(({ blockId, datastoreId }) => (blockId === undefined ? datastoreId! : []));
    const ofWholes = vault.get<MeasuredFiles>(OF_DATASTORES, JSON.stringify(wholes))!;
    return { bytes: ofBlocks(ids).bytes + ofWholes.bytes };
  }
  const { datastoreId, blockIds } = request;
  // An empty list of blocks still counts as a list and gives 0 bytes. Only a missing one means the
  // whole datastore.
  return blockIds ? ofBlocks(blockIds) : vault.get<MeasuredFiles>(OF_DATASTORE, datastoreId)!;
}

function findPicked(vault: QueryConnection, vaultId: string, selectors: readonly ExportSelector[]) {
  const { inventoryJson } = resolveSelection(vault, { vaultId, selectors, reader: READS_EVERYTHING });
  const inventory: SourceInventoryItem[] = JSON.parse(inventoryJson);
  return inventory.filter(({ status }) => status === "included");
}
