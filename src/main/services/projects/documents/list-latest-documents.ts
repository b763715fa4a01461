import { type RawBuilder, sql } from "kysely";
import type { LatestDocument } from "../../../../../shared/projects/project-documents.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { readInThread } from "../../../database/queries/read-in-thread.ts";
import { ALL_DOCUMENTS } from "./all-documents.ts";

/** Where somebody wrote last, in projects that are still worked on. Empty documents don't count. */
export const listLatestDocuments = (vault: QueryConnection, limit: number): Promise<LatestDocument[]> =>
  readInThread(vault, selectLatest(limit));

const selectLatest = (limit: number): RawBuilder<LatestDocument> => sql`
  WITH document AS MATERIALIZED (${ALL_DOCUMENTS}), written AS (
    SELECT projectId, projectName, documentId, documentName, editedTime, (
      SELECT content FROM block WHERE container = document._id AND trim(content) <> ''
      ORDER BY sequence, _id LIMIT 1
    ) AS text
    FROM document WHERE projectStatus = 'active'
  )
  SELECT * FROM written WHERE text IS NOT NULL ORDER BY editedTime DESC LIMIT ${limit}`;
