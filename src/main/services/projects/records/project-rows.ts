/*
 * Reads projects from the vault and turns their rows into the shape that the rest of the program
 * gets. The readers share one SELECT, to which each adds its own condition, and all rows pass
 * through the same conversion. A list also gets counts of scope rules, and a single project can
 * get its number of members. Hiding projects from a reader is a separate step on finished
 * responses, so the reading functions return hidden ones as well.
 */
import type { ProjectResponse } from "../../../../../shared/projects/project-record.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import type { ReadingScope } from "../../reading-scope/reading-scope.ts";
import { findHiddenDatastores } from "../../reading-scope/visible-datastores.ts";
import { countMembers } from "./project-members.ts";

interface ProjectRow {
  readonly _id: number;
  readonly guid: string;
  readonly name: string;
  readonly description: string | null;
  readonly status: ProjectResponse["status"];
  readonly datastore_id: number;
  readonly ctime: number;
  readonly mtime: number;
  readonly metadata: string | null;
  readonly datastore_name: string | null;
}

export type ProjectStatusFilter = ProjectResponse["status"] | "all";

type ScopeCounts = NonNullable<ProjectResponse["scopeCounts"]>;

/**
 * The LEFT JOIN keeps a project whose datastore has no row. Its datastore_name is then null and is
 * shown as "Unknown".
 */
const PROJECTS = `
  SELECT project.*, datastore.name AS datastore_name
  FROM project LEFT JOIN datastore ON datastore._id = project.datastore_id`;

/**
 * Rules are counted by type whatever their action, so exclusions are included. A project without
 * rules has no row here, and listProjectRows fills in zeros.
 */
const SCOPE_COUNTS = `
  SELECT project_id AS projectId,
    count(*) FILTER (WHERE rule_type = 'datasource') AS datasources,
    count(*) FILTER (WHERE rule_type = 'datastore') AS datastores,
    count(*) FILTER (WHERE rule_type = 'saved_search') AS savedSearches
  FROM project_scope_rule GROUP BY project_id`;

export function readProject(vault: QueryConnection, projectId: number): ProjectResponse | null {
  return toProjectResponse(vault.get<ProjectRow>(`${PROJECTS} WHERE project._id = ?`, projectId));
}

export function readProjectWithMembers(vault: QueryConnection, key: number | string): ProjectResponse | null {
  // The type of the key decides: 7 is looked up as _id, "7" as guid. Only these two fixed names
  // can get into the SQL.
  const column = typeof key === "number" ? "_id" : "guid";
  const project = toProjectResponse(vault.get<ProjectRow>(`${PROJECTS} WHERE project.${column} = ?`, key));
  return project && { ...project, memberCount: countMembers(vault, project._id) };
}

/** The most recently edited first. */
export function listProjectRows(vault: QueryConnection, status: ProjectStatusFilter): ProjectResponse[] {
  // One grouped query serves the whole list, instead of one query for each project.
  const counts = new Map(
    vault
      .all<ScopeCounts & { projectId: number }>(SCOPE_COUNTS)
      .map(({ projectId, ...scopeCounts }) => [projectId, scopeCounts]),
  );
  // With 'all' the first item of the list matches every row; with another status only
  // project.status can match.
  return vault
    .all<ProjectRow>(`${PROJECTS} WHERE :status IN ('all', project.status) ORDER BY project.mtime DESC`, {
      status,
    })
    .map((row) => ({
      ...toProjectResponse(row),
      scopeCounts: counts.get(row._id) ?? { datasources: 0, datastores: 0, savedSearches: 0 },
    }));
}

export function hasProject(vault: QueryConnection, projectId: number): boolean {
  return vault.get("SELECT 1 FROM project WHERE _id = ?", projectId) !== undefined;
}

/** A project is as visible as the datastore of its documents. */
export function selectVisible(
  vault: QueryConnection,
  projects: readonly ProjectResponse[],
  reader: ReadingScope,
): ProjectResponse[] {
  const hidden = findHiddenDatastores(vault.raw, reader);
  return projects.filter(({ datastoreId }) => !hidden.has(datastoreId));
}

/**
 * The overloads tell callers that a row which exists gives a response that is not null, which
 * listProjectRows needs to spread it.
 */
function toProjectResponse(row: ProjectRow): ProjectResponse;
function toProjectResponse(row: ProjectRow | undefined): ProjectResponse | null;
function toProjectResponse(row: ProjectRow | undefined): ProjectResponse | null {
  if (!row) return null;
  const { _id, guid, name, description, status, datastore_id: datastoreId } = row;
  return {
    _id,
    guid,
    name,
    description,
    status,
    datastoreId,
    embeddedDatastoreId: datastoreId,
    embeddedDatastoreRole: "project-internal",
    createdTime: row.ctime,
    editedTime: row.mtime,
    metadata: parseRecord(row.metadata) ?? null,
    datastoreName: row.datastore_name ?? "Unknown",
  };
}
