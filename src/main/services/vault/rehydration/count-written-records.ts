import {
  type RecordCount,
  WRITTEN_RECORDS,
  type WrittenRecord,
} from "../../../../../shared/vaults/written-records.ts";
import { DERIVED_DATASOURCE } from "../../augmentation/texts/derived-datasource.ts";
import { LenientVaultReader } from "./lenient-vault-reader.ts";

const PLACES: Readonly<Record<WrittenRecord, string>> = {
  projects: "project",
  paragraphs: "block WHERE datastore IN (SELECT datastore_id FROM project)",
  collections: "vault_collection",
  collectedEntries: "vault_collection_item",
  packages: "vault_context_package",
  tags: "tag",
  derivedTexts: `block WHERE datastore IN (
    SELECT datastore._id FROM datastore JOIN datasource ON datasource._id = datastore.datasource
    WHERE datasource.name = '${DERIVED_DATASOURCE}' AND datastore.status <> 'deleting')`,
  inboxFiles: "inbox_candidate",
  foundFiles: "discovery_provenance",
  linkPreviews: "link_preview",
};

/** What the database holds beside the sources. Of a database that is gone, nobody can tell. */
export function countWrittenRecords(databasePath: string): RecordCount[] {
  const database = LenientVaultReader.open(databasePath);
  try {
    return WRITTEN_RECORDS.map((record) => ({ record, count: database?.count(PLACES[record]) ?? null }));
  } finally {
    database?.close();
  }
}
