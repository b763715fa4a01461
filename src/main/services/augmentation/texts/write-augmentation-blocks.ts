/*
 * Stores derived texts as blocks of a datastore that is created when it is first needed. A record
 * either overwrites the earlier text that is claimed for it or becomes a new block, and the
 * results tell which, in the order of the records. What the text goes back to is kept twice:
 * digested in the block's uid, and readable in its metadata.
 */
import { randomUUID } from "node:crypto";
import {
  CLOSED_TEXTS_SOURCE,
  DERIVED_DATASOURCE,
  DERIVED_TEXTS_SOURCE,
} from "../../../../../shared/augmentation/derived-sources.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { claimEarlierText } from "./claim-earlier-text.ts";
import { DOCUMENT_FIELD, SOURCE_GUID_FIELD } from "./derived-datasource.ts";
import type { SourceBlock } from "./hydration/load-blocks-for-hydration.ts";
import { toDerivedUid } from "./to-derived-uid.ts";

/** A text that was derived from a block. */
export interface DerivedBlockRecord {
  /**
   * The id only returns in the result. The uid and the datastore's guid make up the new block's
   * uid, and the followed ones go into the metadata.
   */
  readonly source: Pick<
    SourceBlock,
    "id" | "sourceUid" | "datastoreGuid" | "followedGuid" | "followedDocument"
  >;
  readonly content: string;
  readonly entitySubtype: string;
  readonly entityVariant: string;
  readonly augmentationMetadata: Readonly<Record<string, unknown>>;
  readonly entityProperties: Readonly<Record<string, unknown>>;
}

export interface AugmentationWriteResult {
  readonly sourceBlockId: number;
  readonly augmentationBlockId: number;
  readonly status: "created" | "updated";
}

/**
 * A store is found again by its name. The description is written once, at its creation, so
 * changing it here leaves existing stores as they are.
 */
interface TextStore {
  readonly name: string;
  readonly description: string;
}

const OPEN_TEXTS: TextStore = {
  name: DERIVED_TEXTS_SOURCE,
  description: "App-generated augmentation blocks (transcriptions, OCR, summaries, translations)",
};

/** Those that came from sources which the AI may not read. */
export const CLOSED_TEXTS: TextStore = {
  name: CLOSED_TEXTS_SOURCE,
  description:
    "Derived from sources that the assistant may not read. Those of a source follow it when it is opened.",
};

/** A block's text replaces the one of the same kind that was derived from it before. Runs within a transaction. */
export function writeAugmentationBlocks(
  vault: QueryConnection,
  records: readonly DerivedBlockRecord[],
): AugmentationWriteResult[] {
  // No store is named here, so new texts go into the open one.
  const { datastoreId } = ensureAugmentationDatastore(vault);
  const now = Date.now();
  return records.map((record) => {
    const { content, source } = record;
    const metadata = describe(record);
    const earlierId = claimEarlierText(vault, datastoreId, record);
    if (earlierId !== undefined) {
      // Both columns get the content, since lists show the annotated text and would otherwise keep
      // the old one. The creation time stays.
      const sql = "UPDATE block SET content = ?, annotations_text = ?, mtime = ?, metadata = ? WHERE _id = ?";
      vault.run(sql, content, content, now, metadata, earlierId);
      return { sourceBlockId: source.id, augmentationBlockId: earlierId, status: "updated" };
    }
    const { lastInsertRowid } = vault.run(
      `INSERT INTO block (source_uid, content, property_text, sequence, ctime, mtime, datastore, structure_type,
         is_boundary, is_entry, annotations_text, annotations_blocks, annotations_marks, metadata, id_path)
       VALUES (?, ?, '', 0, ?, ?, ?, 'sequence', 1, 1, ?, '[]', '[]', ?, '[]')`,
      // Whatever lists blocks lists entries, and shows their annotated text.
      toDerivedUid(record),
      content,
      now,
      now,
      datastoreId,
      content,
      metadata,
    );
    // SQLite drivers may give a row's number as a bigint, while the result promises a number.
    return { sourceBlockId: source.id, augmentationBlockId: Number(lastInsertRowid), status: "created" };
  });
}

/**
 * Can be called repeatedly: it returns the store of that name if there is a usable one, and
 * creates it otherwise.
 */
export function ensureAugmentationDatastore(
  vault: QueryConnection,
  { name, description } = OPEN_TEXTS,
): { readonly datasourceId: number; readonly datastoreId: number } {
  const now = Date.now();
  vault.run(
    "INSERT INTO datasource (name, ctime, mtime, metadata) VALUES (?, ?, ?, ?) ON CONFLICT (name) DO NOTHING",
    DERIVED_DATASOURCE,
    now,
    now,
    JSON.stringify({ sourceFormat: "kestrune", generated: true }),
  );
  // An insert that met a conflict tells no number, so the row is looked up in both cases. It
  // exists by now, hence the assertion below.
  const findDatasource = "SELECT _id AS id FROM datasource WHERE name = ?";
  const datasourceId = vault.get<{ id: number }>(findDatasource, DERIVED_DATASOURCE)!.id;
  // One that the user is deleting takes with it whatever is written into it.
  const existing = vault.get<{ id: number }>(
    "SELECT _id AS id FROM datastore WHERE datasource = ? AND name = ? AND status <> 'deleting'",
    datasourceId,
    name,
  );
  if (existing) return { datasourceId, datastoreId: existing.id };
  // Also reached while a store of the same name is being deleted. The new guid tells the two
  // apart.
  const { lastInsertRowid } = vault.run(
    `INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
     VALUES (?, ?, ?, 'active', ?, ?, ?)`,
    randomUUID(),
    name,
    description,
    now,
    now,
    datasourceId,
  );
  return { datasourceId, datastoreId: Number(lastInsertRowid) };
}

function describe(record: DerivedBlockRecord): string {
  const { entitySubtype: subtype, entityVariant: variant, entityProperties: properties } = record;
  const { followedGuid, followedDocument } = record.source;
  // The source's fields come after the given metadata, so they win over equal keys in it. Without
  // a followed document its field is left out altogether.
  return JSON.stringify({
    entity: { type: "augmentation", subtype, variant, properties },
    augmentation: {
      ...record.augmentationMetadata,
      [SOURCE_GUID_FIELD]: followedGuid,
      ...(followedDocument && { [DOCUMENT_FIELD]: followedDocument }),
    },
  });
}
