import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { StructureType } from "../framework/structure-type.ts";
import type { TempDbBlock } from "../framework/temp-db-block.ts";
import { READWISE_DATASETS } from "./readwise-datasets.ts";

interface VaultBlockRow
  extends Pick<TempDbBlock, "source_uid" | "content" | "ctime" | "mtime" | "sequence" | "additional_dates"> {
  readonly _id: number;
  readonly structure_type: StructureType | null;
  readonly is_boundary: number;
  readonly is_entry: number;
  readonly metadata: string | null;
  readonly parent_uid: string | null;
}

const SELECT_PAGE = `
  SELECT block._id, block.source_uid, block.content, block.ctime, block.mtime, block.structure_type,
    block.is_boundary, block.is_entry, block.sequence, block.metadata, parent.source_uid AS parent_uid,
    (SELECT json_group_object(name.type, date.date_value)
     FROM block_dates AS date JOIN block_date_types AS name ON name._id = date.type
     WHERE date.block = block._id) AS additional_dates
  FROM block INDEXED BY idx_block_datastore
  LEFT JOIN block AS parent ON parent._id = block.container AND parent.datastore = block.datastore
  WHERE block.datastore = ? AND block._id > ? ORDER BY block._id`;

/** Takes the blocks that a datastore has for what its source gave, so that they are parsed anew. */
export async function reloadDatastoreBlocks(
  context: PipelineContext,
  vault: WorkerDbClient,
): Promise<number> {
  const { datastoreId } = context.refs;
  const { logger, tempDb, cancellationToken } = context;
  if (datastoreId === undefined) {
    throw new ImportError(ImportErrorCode.INVALID_INPUT, "Reparse mode requires datastoreId in context refs");
  }
  logger.info("Reparse mode: loading blocks from vault via keyset paging", { datastoreId });
  context.emitProgress(0, "Loading blocks from vault");
  const [counted] = (
    await vault.execute("SELECT COUNT(*) AS total FROM block WHERE datastore = ?", [datastoreId])
  ).rows;
  const totalBlocks = counted!.total as number;
  logger.info("Reparse mode: found blocks to reparse", { totalBlocks });
  context.emitProgress(20, `Loading ${totalBlocks} blocks`);

  let blockCount = 0;
  for (let cursor = 0; ; ) {
    cancellationToken.throwIfCancelled();
    const page = vault.db.page<VaultBlockRow>(SELECT_PAGE, datastoreId, cursor);
    const last = page.at(-1);
    if (!last) break;
    cursor = last._id;
    await tempDb.insertNewStateBlocksBatch(page.map(toReparseTempBlock));
    blockCount += page.length;
    const percent = totalBlocks === 0 ? 100 : 20 + Math.floor((blockCount / totalBlocks) * 70);
    context.emitProgress(percent, `Loaded ${blockCount}/${totalBlocks} blocks`);
  }
  logger.info("Reparse mode: blocks loaded to new_state", { blockCount });
  context.emitProgress(100, `Loaded ${blockCount} blocks for reparsing`);
  return blockCount;
}

/** A Readwise datastore that came from the service keeps the name of the importer that read it there. */
export function reparseDatasourceName({ datasourceName, metadata = {}, pluginConfig }: ImportInput): string {
  if (datasourceName !== "readwise") return datasourceName;
  const known = isRecord(metadata) ? metadata : {};
  const original = known.originalDatasourceName;
  if (typeof original === "string" && READWISE_DATASETS.has(original)) return original;
  if ((pluginConfig?.readwiseSourceType ?? known.readwiseIntakeMethod) !== "api") return datasourceName;
  const dataset = pluginConfig?.dataset ?? known.readwiseDataset;
  return [...READWISE_DATASETS].find(([, each]) => each === dataset)?.[0] ?? datasourceName;
}

function toReparseTempBlock(row: VaultBlockRow): TempDbBlock {
  const { source_uid, content, ctime, mtime, sequence, additional_dates } = row;
  return {
    id: 0,
    source_uid,
    content,
    ctime,
    mtime,
    sequence,
    // The parser needs none of them, but the event package does.
    additional_dates,
    structure_type: row.structure_type ?? "sequence",
    is_boundary: row.is_boundary === 1,
    is_entry: row.is_entry === 1,
    container: row.parent_uid,
    annotations_text: "",
    annotations_blocks: "[]",
    annotations_marks: "[]",
    metadata: row.metadata ?? "{}",
  };
}
