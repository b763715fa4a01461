import { hash } from "node:crypto";
import { Pages, RECOMMENDED_BATCH_SIZE } from "../../../../../libs/pages.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import type { PluginContext } from "../../../framework/plugin-context.ts";
import type { TempDbBlock } from "../../../framework/temp-db-block.ts";
import { toTempDbBlock } from "../../../shared/to-temp-db-block.ts";

type Place = Pick<
  PluginBlockOutput | TempDbBlock,
  "container" | "sequence" | "structure_type" | "is_boundary" | "is_entry"
>;

export const LOCAL_AI_TEMPDB_BATCH_SIZE = RECOMMENDED_BATCH_SIZE;
/** Millions of blocks carry four of them, two in the cache: they only tell a block from its successor. */
const HASH_LENGTH = 12;

/** Notes in a block what it says and where it stands, so that a cached one can be told from its successor. */
export function withLocalAiBlockHashes(block: PluginBlockOutput): PluginBlockOutput {
  const hashes = { content: digest(block.content), structure: structureHashOf(block) };
  return { ...block, metadata: { ...block.metadata, hashes } };
}

/** The form in which a block is written, and in which it is kept for the next synchronisation. */
export function toHashedTempDbBlock(block: PluginBlockOutput): TempDbBlock {
  return toTempDbBlock(withLocalAiBlockHashes(block));
}

export function moveTempDbBlock(block: TempDbBlock, container: string): TempDbBlock {
  const moved = { ...block, container };
  const metadata = JSON.parse(block.metadata);
  const hashes = { ...metadata.hashes, structure: structureHashOf(moved) };
  return { ...moved, metadata: JSON.stringify({ ...metadata, hashes }) };
}

/** Of a conversation, whose name also stands among its properties. */
export function renameTempDbBlock(block: TempDbBlock, name: string): TempDbBlock {
  const metadata = JSON.parse(block.metadata);
  const { entity, hashes } = metadata;
  const renamed = {
    ...metadata,
    entity: { ...entity, properties: { ...entity?.properties, title: name } },
    hashes: { ...hashes, content: digest(name) },
  };
  return { ...block, content: name, metadata: JSON.stringify(renamed) };
}

/** Returns how many blocks were written. */
export async function flushLocalAiBlocksToTempDb(
  blocks: readonly PluginBlockOutput[],
  { tempDb, cancellationToken }: Pick<PluginContext, "tempDb" | "cancellationToken">,
  batchSize = LOCAL_AI_TEMPDB_BATCH_SIZE,
): Promise<number> {
  const pages = new Pages<TempDbBlock>(batchSize);
  for (const block of blocks) {
    cancellationToken.throwIfCancelled();
    const page = pages.add(toHashedTempDbBlock(block));
    if (page) await tempDb.insertNewStateBlocksBatch(page);
  }
  if (blocks.length > 0) await tempDb.insertNewStateBlocksBatch(pages.end());
  return blocks.length;
}

function structureHashOf({ container, sequence, structure_type, is_boundary, is_entry }: Place): string {
  return digest(JSON.stringify([container, sequence, structure_type, is_boundary, is_entry]));
}

function digest(text: string): string {
  return hash("sha256", text).slice(0, HASH_LENGTH);
}
