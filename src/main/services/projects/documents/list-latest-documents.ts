/*
 * Goes through the documents of active projects, the latest edited first, and reads the first
 * paragraph with text of each until enough are gathered.
 */
import { sql } from "kysely";
import type { LatestDocument } from "../../../../../shared/projects/project-documents.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { ALL_DOCUMENTS } from "./all-documents.ts";

type Document = Omit<LatestDocument, "text"> & { readonly _id: number };

/**
 * Paragraphs with the same `sequence` are told apart by `_id`, so the choice stays the same.
 */
const SELECT_FIRST_TEXT = `
  SELECT content AS text FROM block WHERE container = ? AND trim(content) <> '' ORDER BY sequence, _id LIMIT 1`;

/** Where somebody wrote last, in projects that are still worked on. Empty documents don't count. */
export function listLatestDocuments(vault: QueryConnection, limit: number): LatestDocument[] {
  const latest: LatestDocument[] = [];
  for (const { _id, ...document } of vault.all(SELECT_DOCUMENTS.compile(vault.compose))) {
    // The limit can't be part of the SQL: a document without text is dropped here, and the next
    // one takes its place.
    if (latest.length >= limit) break;
    const first = vault.get<Pick<LatestDocument, "text">>(SELECT_FIRST_TEXT, _id);
    if (first) latest.push({ ...document, ...first });
  }
  return latest;
}

const SELECT_DOCUMENTS = sql<Document>`
  SELECT _id, projectId, projectName, documentId, documentName, editedTime FROM (${ALL_DOCUMENTS})
  WHERE projectStatus = 'active' ORDER BY editedTime DESC`;
