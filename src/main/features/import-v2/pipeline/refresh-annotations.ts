import { setImmediate } from "node:timers/promises";
import { type StoredWords, searchedWordsOf } from "../../../database/vault/searched-words-of.ts";
import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { messageOf } from "../../../libs/message-of.ts";
import { Pages, RECOMMENDED_BATCH_SIZE } from "../../../libs/pages.ts";
import { createRawDatastoreMetadataKv } from "../../../services/datastore/datastore-metadata-kv.ts";
import { annotationColumns } from "../blocks/block-annotations.ts";
import { BlockWriter } from "../blocks/block-writer.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { WriteBlockRow } from "../framework/write-block-row.ts";
import { PARSER_VERSION } from "../parsing/parser-version.ts";
import { parseImportedText } from "../parsing/parsing-stage.ts";
import { type JoinedBlockRow, mapWriteBlockRow } from "./changed-block-pages.ts";

const VERSION_KEY = "textParserVersion";

const SELECT_PAGE = `
  SELECT new.*, 'modified' AS diff_type, old.block_primary_key, old.block_root_id FROM new_state AS new
  CROSS JOIN hierarchy ON hierarchy.source_uid = new.source_uid AND hierarchy.new_state_id = new.id
  CROSS JOIN previous_state AS old ON old.source_uid = new.source_uid
  WHERE new.id > ? ORDER BY new.id`;
const SELECT_STORED = `
  SELECT content, metadata, property_text, searched_text, annotations_text, annotations_blocks, annotations_marks
  FROM block WHERE _id = ?`;

type StoredRow = JoinedBlockRow & { readonly id: number };

interface StoredTexts extends StoredWords {
  readonly property_text: string;
  readonly searched_text: string | null;
  readonly annotations_blocks: string;
  readonly annotations_marks: string;
}

/**
 * An import parses only what has changed. When the parser itself has changed, the other texts of the datastore are
 * parsed anew as well, once. Their annotations and searched words follow from what the vault has, so that no package has
 * to tell of them.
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
      datastoreId,
      error: messageOf(error),
    });
  }
}

async function parseAnew(context: PipelineContext, vault: WorkerDbClient, datastoreId: number) {
  const writer = new BlockWriter({ dbClient: vault, datastoreId, batchSize: RECOMMENDED_BATCH_SIZE });
  const outdated = new Pages<WriteBlockRow>();
  let updated = 0;
  const update = (rows: readonly WriteBlockRow[]) => {
    if (rows.length > 0) updated += writer.updateAnnotationsOnly(rows).updated;
  };
  let lastId: number | undefined = 0;
  while (lastId !== undefined) {
    context.cancellationToken.throwIfCancelled();
    const page: StoredRow[] = context.tempDb.page(SELECT_PAGE, lastId);
    for (const stored of page) {
      const row = parseRow(context, stored);
      if (isOutdated(vault, row)) update(outdated.add(row) ?? []);
    }
    lastId = page.at(-1)?.id;
    // Lets a cancellation through.
    await setImmediate();
  }
  update(outdated.end());
  context.logger.info("Parsed the texts of a datastore anew", { datastoreId, updated });
}

function parseRow(context: PipelineContext, row: StoredRow): WriteBlockRow {
  const { parsed } = parseImportedText(context, { content: row.content, metadata: row.metadata ?? "{}" });
  return { ...mapWriteBlockRow(row), offset_content: parsed };
}

/** Also where the same text is found by other words now. */
function isOutdated({ db }: WorkerDbClient, row: WriteBlockRow): boolean {
  const stored = db.get<StoredTexts>(SELECT_STORED, row.block_primary_key);
  if (!stored) return false;
  const columns = annotationColumns(row);
  const { propertyText, searchedText } = searchedWordsOf({ ...stored, annotations_text: columns[0] });
  const { annotations_text, annotations_blocks, annotations_marks } = stored;
  return (
    propertyText !== stored.property_text ||
    searchedText !== stored.searched_text ||
    columns.join("\0") !== [annotations_text, annotations_blocks, annotations_marks].join("\0")
  );
}
