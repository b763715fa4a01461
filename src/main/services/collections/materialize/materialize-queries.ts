import type { SourceInventoryItem } from "../../../../../shared/context-packages/source-inventory.ts";
import { nameSource } from "../../../../../shared/reading/name-source.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ResolvedSourceSet } from "../../source-selection/resolved-source-set.ts";
import type { SelectionIdentity } from "./selection-identity.ts";

/** What is exported of one datastore. */
export interface SnapshotPartition {
  readonly datastoreId: number;
  readonly datastoreGuid: string;
  readonly datastoreName: string;
  /** All of it unless some are named. */
  readonly blockIds?: readonly number[];
  /** How many blocks there are to write, as far as that is known before: large sources take longer. */
  readonly size: number;
}

export interface WrittenPartition extends Omit<SnapshotPartition, "blockIds" | "size"> {
  /** The export's folder, in the snapshot's. */
  readonly folder: string;
  readonly blockCount: number;
  readonly documentCount: number;
  readonly missingDocuments: number;
  readonly missingFiles: number;
}

export interface SnapshotManifestParts {
  readonly identity: SelectionIdentity;
  readonly materializedAt: string;
  readonly actorId: string;
  readonly partitions: readonly WrittenPartition[];
  readonly sources: Omit<ResolvedSourceSet, "projectionSources">;
}

const SCHEMA_VERSION = 1;

/** What threads do for snapshots: a selection may hold hundreds of thousands of blocks. */
export const MATERIALIZE_QUERIES = { snapshotPartitions, snapshotManifest };

/** In the order in which their first blocks were picked. Fails unless each block belongs to a datastore. */
function snapshotPartitions(vault: QueryConnection, inventoryJson: string): SnapshotPartition[] {
  const included = readIncluded(inventoryJson);
  return [...Map.groupBy(included, ({ datastoreId }) => datastoreId)].map(([datastoreId, items]) => {
    const sql = "SELECT guid, name FROM datastore WHERE _id = ?";
    const found = vault.get<{ guid: string; name: string }>(sql, datastoreId ?? null);
    if (typeof datastoreId !== "number" || !found) throw new Error(`Datastore not found: ${datastoreId}`);
    const datastore = { datastoreId, datastoreGuid: found.guid, datastoreName: nameSource(found.name) };
    const isWhole = items.some(({ blockId }) => blockId === undefined);
    return isWhole
      ? { ...datastore, size: countBlocks(vault, datastoreId) }
      : { ...datastore, size: items.length, blockIds: items.map(({ blockId }) => blockId!) };
  });
}

const countBlocks = (vault: QueryConnection, datastoreId: number): number =>
  vault.get<{ count: number }>("SELECT count(*) AS count FROM block WHERE datastore = ?", datastoreId)!.count;

function snapshotManifest(
  _vault: QueryConnection,
  { identity, materializedAt, actorId, partitions, sources }: SnapshotManifestParts,
): string {
  const { inventoryJson, sourceAccounting, warnings } = sources;
  const folders = new Map(partitions.map(({ datastoreId, folder }) => [datastoreId, folder]));
  const manifest = {
    schemaVersion: SCHEMA_VERSION,
    identity,
    materializedAt,
    materializedByActor: actorId,
    partitions,
    sources: readIncluded(inventoryJson).map((item) => ({
      ...item,
      folder: folders.get(item.datastoreId as number),
    })),
    expandedBlockCount: partitions.reduce((total, { blockCount }) => total + blockCount, 0),
    sourceAccounting,
    sourceInventory: JSON.parse(inventoryJson),
    warnings,
  };
  return JSON.stringify(manifest, null, 2);
}

function readIncluded(inventoryJson: string): SourceInventoryItem[] {
  const inventory: SourceInventoryItem[] = JSON.parse(inventoryJson);
  return inventory.filter(({ status }) => status === "included");
}
