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

interface TextSizes {
  readonly blocks: number;
  readonly bytes: number;
  readonly contentBytes: number;
}

/** The times, numbers and separators of a block in a file of its package. */
const LEAST_ROW_BYTES = 50;
/** Of the size of a text. Most take more than twice as much. */
const LEAST_INDEX_SHARE = 1 / 3;

const SIZES = `
  COUNT(*) AS blocks, TOTAL(octet_length(content)) AS contentBytes,
  TOTAL(octet_length(block.source_uid) + octet_length(content) + octet_length(metadata)) AS bytes`;
const selectSizesOf = (table: string) => `
  SELECT ${SIZES} FROM diff_result AS diff INDEXED BY idx_diff_result_type_source_uid
  CROSS JOIN ${table} AS block ON block.source_uid = diff.source_uid WHERE diff.diff_type = ?`;
const SELECT_SIZES = `SELECT ${SIZES} FROM new_state AS block NOT INDEXED`;
const SELECT_SIZES_OF_NEW = selectSizesOf("new_state");
const SELECT_SIZES_OF_OLD = selectSizesOf("previous_state");
const SELECT_CHANGES =
  "SELECT TOTAL(octet_length(changes)) AS bytes FROM diff_result WHERE diff_type = 'modified'";
const SELECT_FREE_PAGES =
  "SELECT freelist_count * page_size AS bytes FROM pragma_freelist_count, pragma_page_size";

/**
 * Finds out how much an event will write to the drives of its vault. Each figure is the least that it takes: what fits
 * must not be refused.
 */
export async function measureEvent(
  context: PipelineContext,
  vault: WorkerDbClient,
  { datastoreDir, isAtomic }: EventWriting,
): Promise<RoomNeed[]> {
  const { vaultPath, dbPath } = context.executionContext;
  const transformation = context.getStageMetadata<TransformationMetadata>("transformation");
  const costs = new CopyCosts(datastoreDir, context);
  const { packageBytes, newRowBytes } = await measureTexts(context);
  const stagedBytes =
    packageBytes + (await measureSourceArchive(transformation?.sourceArchive, costs, context));
  const attachmentBytes = await measureAttachments(datastoreDir, costs, context);
  const growthBytes = Math.max(0, newRowBytes - vault.db.get<{ bytes: number }>(SELECT_FREE_PAGES)!.bytes);
  const logBytes = isAtomic ? Math.max(0, newRowBytes - sizeOfLog(dbPath)) : 0;
  return [
    // Where files can't have a second name, those of the staged package are copied to their place.
    { folder: vaultPath, bytes: stagedBytes + costs.ofStored(stagedBytes) + attachmentBytes },
    { folder: dirname(dbPath), bytes: growthBytes + logBytes },
  ];
}

async function measureTexts({ tempDb }: PipelineContext) {
  const all = tempDb.get<TextSizes>(SELECT_SIZES)!;
  const stats = await tempDb.getDiffStats();
  // To look each of a million blocks up would take seconds.
  const measureNew = (type: "added" | "modified") =>
    stats[type] === all.blocks ? all : tempDb.get<TextSizes>(SELECT_SIZES_OF_NEW, type)!;
  const [added, modified] = [measureNew("added"), measureNew("modified")];
  const deleted = tempDb.get<TextSizes>(SELECT_SIZES_OF_OLD, "deleted")!;
  const changes = tempDb.get<{ bytes: number }>(SELECT_CHANGES)!;
  const listed = [all, added, modified, deleted];
  return {
    packageBytes: listed.reduce(
      (total, { blocks, bytes }) => total + bytes + blocks * LEAST_ROW_BYTES,
      2 * changes.bytes,
    ),
    // The vault keeps a text as its source has it and as people read it, and an index of its characters.
    newRowBytes: added.bytes + (1 + LEAST_INDEX_SHARE) * added.contentBytes,
  };
}

/** What is left of it from earlier is written over. */
const sizeOfLog = (dbPath: string) => statSync(`${dbPath}-wal`, { throwIfNoEntry: false })?.size ?? 0;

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
