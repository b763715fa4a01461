import { setImmediate } from "node:timers/promises";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { annotationColumns } from "../blocks/block-annotations.ts";
import { BlockWriter } from "../blocks/block-writer.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { PARSER_VERSION } from "../parsing/parser-version.ts";
import { parseImportedText } from "../parsing/parsing-stage.ts";
import { type JoinedBlockRow, mapWriteBlockRow } from "./changed-block-pages.ts";

const VERSION_KEY = "textParserVersion";
const PAGE_ROWS = 100;
/** Of texts that are held in memory; one alone may be longer. */
const MAX_CHARACTERS_AT_ONCE = 2_000_000;

const SELECT_PAGE = `
  SELECT new.id, length(new.content) AS length FROM new_state AS new
  CROSS JOIN hierarchy ON hierarchy.source_uid = new.source_uid AND hierarchy.new_state_id = new.id
  CROSS JOIN previous_state AS old ON old.source_uid = new.source_uid
  WHERE new.id > ? ORDER BY new.id LIMIT ${PAGE_ROWS}`;
const SELECT_BLOCK = `
  SELECT new.*, 'modified' AS diff_type, old.block_primary_key, old.block_root_id FROM new_state AS new
  JOIN previous_state AS old ON old.source_uid = new.source_uid WHERE new.id = ?`;
const SELECT_STORED =
  "SELECT annotations_text, annotations_blocks, annotations_marks FROM block WHERE _id = ?";

/**
 * An import parses only what has changed. When the parser itself has changed, the other texts of the datastore are
 * parsed anew as well, once. Their annotations follow from the text, so that no package has to tell of them.
 */
export async function refreshAnnotations(
  context: PipelineContext,
  vault: WorkerDbClient,
  datastoreId: number,
): Promise<void> {
  const { refs, logger, cancellationToken } = context;
  // It holds only a part of the datastore.
  if (refs.regionScope) return;
  try {
    const notes = createRawDatastoreMetadataKv(vault.raw);
    if (notes.read(datastoreId, VERSION_KEY) === PARSER_VERSION) return;
    if (!refs.isReparseMode) await parseAnew(context, vault, datastoreId);
    notes.write(datastoreId, VERSION_KEY, PARSER_VERSION);
  } catch (error) {
    cancellationToken.throwIfCancelled();
    logger.warn("Texts of an earlier parser stay as they are until the next import", {
      ...{ datastoreId, error: messageOf(error) },
    });
  }
}

async function parseAnew(context: PipelineContext, vault: WorkerDbClient, datastoreId: number) {
  const writer = new BlockWriter({ dbClient: vault, datastoreId, batchSize: PAGE_ROWS });
  let updated = 0;
  let lastId = 0;
  while (true) {
    context.cancellationToken.throwIfCancelled();
    const page = context.tempDb.all<{ id: number; length: number }>(SELECT_PAGE, lastId);
    if (page.length === 0) break;
    const outdated: WriteBlockRow[] = [];
    let characters = 0;
    for (const { id, length } of page) {
      lastId = id;
      characters += length;
      const row = parseRow(context, id);
      if (isOutdated(vault, row)) outdated.push(row);
      if (characters > MAX_CHARACTERS_AT_ONCE) break;
    }
    if (outdated.length > 0) updated += writer.updateAnnotationsOnly(outdated).updated;
    // Lets a cancellation through.
    await setImmediate();
  }
  context.logger.info("Parsed the texts of a datastore anew", { datastoreId, updated });
}

function parseRow(context: PipelineContext, id: number): WriteBlockRow {
  const row = context.tempDb.get<JoinedBlockRow>(SELECT_BLOCK, id)!;
  const { parsed } = parseImportedText(context, { content: row.content, metadata: row.metadata ?? "{}" });
  return { ...mapWriteBlockRow(row), offset_content: parsed };
}

function isOutdated(vault: WorkerDbClient, row: WriteBlockRow): boolean {
  const [stored] = vault.executeSync(SELECT_STORED, [row.block_primary_key]).rows;
  return stored !== undefined && Object.values(stored).join("\0") !== annotationColumns(row).join("\0");
}
