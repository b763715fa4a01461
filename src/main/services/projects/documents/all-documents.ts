import { sql } from "kysely";

/** The documents of all projects of a vault. */
// By another index, SQLite would look through all entries of the vault, or all that is written in projects.
export const ALL_DOCUMENTS = sql`
  SELECT root._id, root.source_uid AS documentId, root.mtime AS editedTime,
    project._id AS projectId, project.name AS projectName, project.status AS projectStatus,
    CASE root.metadata ->> '$.type' WHEN 'document_root' THEN 'Document'
      ELSE coalesce(nullif(root.metadata ->> '$.name', ''), 'Untitled') END AS documentName
  FROM project CROSS JOIN block AS root INDEXED BY idx_block_top_level
    ON root.datastore = project.datastore_id AND root.container IS NULL
  WHERE iif(json_valid(root.metadata), root.metadata ->> '$.type', NULL) IN ('document_root', 'named_view_root')`;
