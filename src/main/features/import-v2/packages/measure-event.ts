import { statSync } from "node:fs";
import { dirname } from "node:path";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { TransformationMetadata } from "../pipeline/transformation-stage.ts";
import { CopyCosts } from "./copy-costs.ts";
import { iterateEventFiles } from "./event-files.ts";
import { sizeOf } from "./identify-resource.ts";
import { measureSourceArchive } from "./measure-source-archive.ts";
import type { RoomNeed } from "./require-room.ts";
import { StoredAttachments } from "./stored-attachments.ts";

export interface EventWriting {
  readonly datastoreDir: string;
  /** Whether all blocks are written in one transaction: then they fill the log of the vault's database as well. */
  readonly isAtomic: boolean;
}

export interface EventNeeds {
  readonly ofPackage: RoomNeed;
  readonly ofDatabase: RoomNeed;
}

interface TextSizes {
  readonly blocks: number;
  readonly rowBytes: number;
  readonly contentBytes: number;
  readonly csvBytes: number;
}

/** The times, numbers and separators of a block in a file of its package. */
const LEAST_LINE_BYTES = 50;
/** Of the size of a text. Most take more than twice as much. */
const LEAST_INDEX_SHARE = 1 / 3;

const quotedLength = (text: string) => `octet_length(replace(${text}, '"', '""'))`;
const SIZES = `
  COUNT(*) AS blocks, TOTAL(octet_length(content)) AS contentBytes,
  TOTAL(octet_length(block.source_uid) + octet_length(content) + octet_length(metadata)) AS rowBytes,
  TOTAL(octet_length(block.source_uid) + octet_length(COALESCE(container, '')) + ${quotedLength("content")}
    + ${quotedLength("metadata")} + ${LEAST_LINE_BYTES}) AS csvBytes`;
const selectSizesOf = (table: string) => `
  SELECT ${SIZES} FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
  CROSS JOIN ${table} AS block ON block.source_uid = diff.source_uid WHERE diff.diff_type = ?`;
const SELECT_SIZES = `SELECT ${SIZES} FROM new_state AS block NOT INDEXED`;
const SELECT_SIZES_OF_NEW = selectSizesOf("new_state");
const SELECT_SIZES_OF_OLD = selectSizesOf("previous_state");
const SELECT_CHANGES = `
  SELECT TOTAL(${quotedLength("changes")}) AS bytes FROM diff_result WHERE diff_type = 'modified'`;
const SELECT_FREE_PAGES =
  "SELECT freelist_count * page_size AS bytes FROM pragma_freelist_count, pragma_page_size";
const SELECT_PAGES = "SELECT page_count * page_size AS bytes FROM pragma_page_count, pragma_page_size";

/**
 * Finds out how much an event will write to the drives of its vault. Each figure is the least that it takes: what fits
 * must not be refused.
 */
export async function measureEvent(
  context: PipelineContext,
  vault: WorkerDbClient,
  { datastoreDir, isAtomic }: EventWriting,
): Promise<EventNeeds> {
  const { vaultPath, dbPath } = context.executionContext;
  const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
  // Only what is in the file already is written over in the log.
  vault.db.raw.pragma("wal_checkpoint(PASSIVE)");
  const costs = new CopyCosts(datastoreDir, context);
  const { packageBytes, newRowBytes } = await measureTexts(context);
  const stagedBytes =
    packageBytes + (await measureSourceArchive(transformation?.sourceArchive, costs, context));
  const attachmentBytes = await measureAttachments(datastoreDir, costs, context);
  const growthBytes = Math.max(0, newRowBytes - readBytes(vault, SELECT_FREE_PAGES));
  const logBytes = isAtomic ? measureLogGrowth(dbPath, newRowBytes) : 0;
  return {
    // Where files can't have a second name, those of the staged package are copied to their place.
    ofPackage: { folder: vaultPath, bytes: stagedBytes + costs.ofStored(stagedBytes) + attachmentBytes },
    ofDatabase: { folder: dirname(dbPath), bytes: growthBytes + logBytes },
  };
}

/** What the vault's database will still take for a transaction whose changes are made, but not committed. */
export function measureCommit(vault: WorkerDbClient, dbPath: string): RoomNeed {
  // The text index would otherwise keep the last of its pages in memory until the commit.
  vault.db.run("INSERT INTO fts_block(fts_block) VALUES ('flush')");
  const growthBytes = Math.max(0, readBytes(vault, SELECT_PAGES) - statSync(dbPath).size);
  return { folder: dirname(dbPath), bytes: growthBytes + measureLogGrowth(dbPath, growthBytes) };
}

const readBytes = (vault: WorkerDbClient, sql: string) => vault.db.get<{ bytes: number }>(sql)!.bytes;

async function measureTexts({ tempDb }: PipelineContext) {
  const all = tempDb.get<TextSizes>(SELECT_SIZES)!;
  const stats = await tempDb.getDiffStats();
  // To look each of a million blocks up would take seconds.
  const measureNew = (type: "added" | "modified") =>
    stats[type] === all.blocks ? all : tempDb.get<TextSizes>(SELECT_SIZES_OF_NEW, type)!;
  const added = measureNew("added");
  const modified = measureNew("modified");
  const deleted = tempDb.get<TextSizes>(SELECT_SIZES_OF_OLD, "deleted")!;
  const changes = tempDb.get<{ bytes: number }>(SELECT_CHANGES)!;
  const listed = [all, added, modified, deleted];
  return {
    packageBytes: listed.reduce((total, { csvBytes }) => total + csvBytes, 2 * changes.bytes),
    // The vault keeps a text as its source has it and as people read it, and an index of its characters.
    newRowBytes: added.rowBytes + (1 + LEAST_INDEX_SHARE) * added.contentBytes,
  };
}

/** What is left of the log from earlier is written over. */
function measureLogGrowth(dbPath: string, writtenBytes: number): number {
  const keptBytes = statSync(`${dbPath}-wal`, { throwIfNoEntry: false })?.size ?? 0;
  return Math.max(0, writtenBytes - keptBytes);
}

async function measureAttachments(
  datastoreDir: string,
  costs: CopyCosts,
  context: PipelineContext,
): Promise<number> {
  const stored = new StoredAttachments(datastoreDir);
  const counted = new Set<string>();
  let total = 0;
  for await (const reference of iterateEventFiles(context, datastoreDir)) {
    context.cancellationToken.throwIfCancelled();
    const { sha256, originalName, sourcePath } = reference;
    const sizeBytes = reference.sizeBytes || sizeOf(sourcePath, context);
    const identity = sha256 ?? `${sizeBytes} ${originalName}`;
    if (counted.has(identity)) continue;
    counted.add(identity);
    const isStored = await stored.include(reference, context);
    total += isStored ? costs.ofStored(sizeBytes) : costs.ofFile(sourcePath);
  }
  return total;
}
