import { randomUUID } from "node:crypto";
import { DEFAULT_PROJECT_ICON } from "../../../../../shared/projects/project-record.ts";
import type { CreateProjectRequest } from "../../../../../shared/projects/project-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";

export type NewProject = Omit<CreateProjectRequest, "vaultId">;

const ROOTS = ["document_root", "annotations_root"] as const;

/** A project with a datastore of its own for what is written in it. To be called in a transaction. */
export function createProjectRows(vault: QueryConnection, project: NewProject): number {
  const guid = randomUUID();
  const now = Date.now();
  const datastoreId = createEmbeddedDatastore(vault, guid, project.name, now);
  return insert(vault, "project", {
    guid,
    name: project.name,
    description: project.description ?? null,
    status: "active",
    datastore_id: datastoreId,
    ctime: now,
    mtime: now,
    metadata: JSON.stringify({ icon: project.icon || DEFAULT_PROJECT_ICON }),
  });
}

function createEmbeddedDatastore(
  vault: QueryConnection,
  projectGuid: string,
  projectName: string,
  now: number,
): number {
  const times = { ctime: now, mtime: now };
  const datasource = insert(vault, "datasource", { name: `project-${projectGuid}`, ...times });
  const datastore = insert(vault, "datastore", {
    guid: randomUUID(),
    name: `${projectName} [Internal]`,
    description: "",
    status: "active",
    ...times,
    datasource,
    source_domain: "project",
    source_uri: `project://${projectGuid}`,
  });
  const notes = createQueryBuilderDatastoreMetadataKv(vault);
  for (const type of ROOTS) {
    const uid = `project_${projectGuid}_${type}`;
    insert(vault, "block", {
      source_uid: uid,
      content: "",
      sequence: 0,
      ...times,
      datastore,
      annotations_text: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      metadata: JSON.stringify({ type }),
      id_path: JSON.stringify([uid]),
    });
    notes.write(datastore, `${type}_uid`, uid);
  }
  return datastore;
}

function insert(
  vault: QueryConnection,
  table: string,
  values: Readonly<Record<string, string | number | null>>,
): number {
  return Number(vault.run(vault.compose.insertInto(table).values(values)).lastInsertRowid);
}
