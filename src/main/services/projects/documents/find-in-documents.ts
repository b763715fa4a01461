/*
 * Searches the paragraphs and the names of documents with one query and turns its rows into at
 * most `limit` results, one for each document. The search that `searchWriting` hands over works
 * twice: it narrows the rows in SQL, then looks for a passage in the text of each row, so a row
 * that SQL lets through can still be dropped.
 */
import { type RawBuilder, sql } from "kysely";
import type { FoundDocument } from "../../../../../shared/projects/project-documents.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { searchWriting, type WrittenSearch } from "../../search/full-text/written-search.ts";
import { ALL_DOCUMENTS } from "./all-documents.ts";

type Candidate = Omit<FoundDocument, "sourceUid"> & { readonly sourceUid: string | null };

/** The documents of all projects that hold a text or are called like that, the latest written first. */
export const findInDocuments = (
  vault: QueryConnection,
  query: string,
  limit: number,
): Promise<FoundDocument[]> => searchWriting(query, (search) => findPassages(vault, search, limit));

async function findPassages(
  vault: QueryConnection,
  search: WrittenSearch,
  limit: number,
): Promise<FoundDocument[]> {
  const found = new Map<string, FoundDocument>();
  for (const { sourceUid, text, ...document } of await readInThread(vault, selectCandidates(search))) {
    if (found.size >= limit) break;
    // A document that is already found is passed over before its text is looked at. As the rows
    // come latest first, the passage kept is from its latest fitting row.
    const passage = found.has(document.documentId) ? undefined : search.takePassage(text);
    if (passage === undefined) continue;
    // The row for a document's name has null as `sourceUid`; the key is then left out of the
    // result.
    found.set(document.documentId, { ...document, text: passage, ...(sourceUid !== null && { sourceUid }) });
  }
  return [...found.values()];
}

const selectCandidates = (search: WrittenSearch): RawBuilder<Candidate> => sql`
  WITH document AS MATERIALIZED (${ALL_DOCUMENTS})
  SELECT projectId, projectName, documentId, documentName, paragraph.source_uid AS sourceUid,
    paragraph.content AS text, paragraph.mtime AS editedTime
  FROM document CROSS JOIN block AS paragraph ON paragraph.container = document._id
  WHERE ${search.mayBeIn(sql.ref("paragraph.content")) ?? sql`true`}
  UNION ALL
  SELECT projectId, projectName, documentId, documentName, NULL, documentName, editedTime FROM document
  WHERE ${search.mayBeIn(sql.ref("documentName")) ?? sql`true`}
  ORDER BY editedTime DESC`;
