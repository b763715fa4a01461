import type { DocumentRootRef } from "../../../../../shared/projects/project-documents.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";

/** The root of a document that is there. */
export type DocumentRoot = { readonly [Field in keyof DocumentRootRef]: NonNullable<DocumentRootRef[Field]> };

const NO_ROOT: DocumentRootRef = { rootUid: null, rootBlockId: null, datastoreId: null };

/** Of all that lies in a project's datastore, only documents are found. Without a view it is the default one. */
export function findDocumentRoot(
  vault: QueryConnection,
  projectId: number,
  viewId?: string,
): DocumentRootRef {
  const datastoreId = findProjectDatastore(vault, projectId);
  if (datastoreId === undefined) return NO_ROOT;
  const defaultUid = createQueryBuilderDatastoreMetadataKv(vault).read(datastoreId, "document_root_uid");
  const rootUid = viewId ?? defaultUid;
  const root = rootUid === null ? undefined : findTopBlock(vault, datastoreId, rootUid);
  if (viewId === undefined) return { rootUid, rootBlockId: root?.id ?? null, datastoreId };
  const type = parseRecord(root?.metadata)?.type;
  const isDocument = type === "named_view_root" || (type === "document_root" && viewId === defaultUid);
  return root && isDocument
    ? { rootUid, rootBlockId: root.id, datastoreId }
    : { rootUid: null, rootBlockId: null, datastoreId };
}

export function isUsable(root: DocumentRootRef): root is DocumentRoot {
  return root.rootUid !== null && root.rootBlockId !== null && root.datastoreId !== null;
}

function findProjectDatastore(vault: QueryConnection, projectId: number): number | undefined {
  return vault.get<{ id: number }>("SELECT datastore_id AS id FROM project WHERE _id = ?", projectId)?.id;
}

function findTopBlock(vault: QueryConnection, datastoreId: number, sourceUid: string) {
  return vault.get<{ id: number; metadata: string | null }>(
    `SELECT _id AS id, metadata FROM block
     WHERE datastore = ? AND source_uid = ? AND container IS NULL ORDER BY _id LIMIT 1`,
    datastoreId,
    sourceUid,
  );
}
