import { sql } from "kysely";

/** The documents of all projects of a vault. */
// The sign keeps SQLite from looking through all entries of the vault, of which each has no container.
export const ALL_DOCUMENTS = sql`
  SELECT root._id, root.source_uid AS documentId, root.mtime AS editedTime,
    project._id AS projectId, project.name AS projectName, project.status AS projectStatus,
    CASE root.metadata ->> '$.type' WHEN 'document_root' THEN 'Document'
      ELSE coalesce(nullif(root.metadata ->> '$.name', ''), 'Untitled') END AS documentName
  FROM project CROSS JOIN block AS root ON root.datastore = project.datastore_id AND +root.container IS NULL
  WHERE iif(json_valid(root.metadata), root.metadata ->> '$.type', NULL) IN ('document_root', 'named_view_root')`;
