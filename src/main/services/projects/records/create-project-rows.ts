import { randomUUID } from "node:crypto";
import { DEFAULT_PROJECT_ICON } from "../../../../../shared/projects/project-record.ts";
import type { CreateProjectRequest } from "../../../../../shared/projects/project-requests.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { createQueryBuilderDatastoreMetadataKv } from "../../datastore/datastore-metadata-kv.ts";

export type NewProject = Omit<CreateProjectRequest, "vaultId">;

interface NamedProject {
  readonly guid: string;
  readonly name: string;
  /** When it was made. */
  readonly ctime: number;
}

const ROOTS = ["document_root", "annotations_root"] as const;

/** A project with a datastore of its own for what is written in it. To be called in a transaction. */
export function createProjectRows(vault: QueryConnection, project: NewProject): number {
  const guid = randomUUID();
  const now = Date.now();
  const datastoreId = createEmbeddedDatastore(vault, { guid, name: project.name, ctime: now });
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

/** The rows of a new datastore for what is written in a project, and what is noted of it. */
export function describeProjectDatastore({ guid, name, ctime }: NamedProject) {
  const times = { ctime, mtime: ctime };
  return {
    datasource: { name: `project-${guid}`, ...times },
    datastore: {
      guid: randomUUID(),
      name: `${name} [Internal]`,
      description: "",
      status: "active",
      ...times,
      source_domain: "project",
      source_uri: `project://${guid}`,
    },
    settings: Object.fromEntries(ROOTS.map((type) => [`${type}_uid`, toRootUid(guid, type)])),
  };
}

function createEmbeddedDatastore(vault: QueryConnection, project: NamedProject): number {
  const described = describeProjectDatastore(project);
  const datasource = insert(vault, "datasource", described.datasource);
  const datastore = insert(vault, "datastore", { ...described.datastore, datasource });
  const notes = createQueryBuilderDatastoreMetadataKv(vault);
  for (const [key, value] of Object.entries(described.settings)) notes.write(datastore, key, value);
  for (const type of ROOTS) {
    const uid = toRootUid(project.guid, type);
    insert(vault, "block", {
      source_uid: uid,
      content: "",
      sequence: 0,
      ctime: project.ctime,
      mtime: project.ctime,
      datastore,
      annotations_text: "[]",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      metadata: JSON.stringify({ type }),
      id_path: JSON.stringify([uid]),
    });
  }
  return datastore;
}

const toRootUid = (projectGuid: string, type: (typeof ROOTS)[number]) => `project_${projectGuid}_${type}`;

function insert(
  vault: QueryConnection,
  table: string,
  values: Readonly<Record<string, string | number | null>>,
): number {
  return Number(vault.run(vault.compose.insertInto(table).values(values)).lastInsertRowid);
}
