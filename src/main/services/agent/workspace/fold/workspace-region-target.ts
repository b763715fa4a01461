import type { QueryConnection } from "../../../../database/connection/query-connection.ts";
import {
  buildWorkspaceRootSeed,
  buildWorkspaceRootSourceUid,
} from "../../../../features/import-v2/shared/workspace-region.ts";

/** The blocks of a project's datastore that mirror the folder of its agent. */
export interface WorkspaceRegionTarget {
  readonly datastoreGuid: string;
  /** The block that holds them. */
  readonly rootId: number;
}

export interface WorkspaceHistoryTarget extends WorkspaceRegionTarget {
  /** The datastore's row. */
  readonly datastoreId: number;
}

interface ProjectDatastore {
  readonly projectGuid: string;
  readonly datastoreId: number;
  readonly datastoreGuid: string;
}

export function hasProjectDatastore(vault: QueryConnection, projectId: string): boolean {
  return findProjectDatastore(vault, projectId) !== undefined;
}

export function resolveWorkspaceHistoryTarget(
  vault: QueryConnection,
  projectId: string,
): WorkspaceHistoryTarget | null {
  const project = findProjectDatastore(vault, projectId);
  if (!project) return null;
  const { datastoreId, datastoreGuid, projectGuid } = project;
  const root = vault.get<{ rootId: number }>(
    "SELECT _id AS rootId FROM block WHERE datastore = ? AND source_uid = ? AND container IS NULL LIMIT 1",
    datastoreId,
    buildWorkspaceRootSourceUid(projectGuid),
  );
  return root ? { datastoreGuid, datastoreId, rootId: root.rootId } : null;
}

export function resolveWorkspaceRegionTarget(
  vault: QueryConnection,
  projectId: string,
): WorkspaceRegionTarget | null {
  const target = resolveWorkspaceHistoryTarget(vault, projectId);
  return target && { datastoreGuid: target.datastoreGuid, rootId: target.rootId };
}

/** Adds the region's root where it is missing. The caller holds the vault's commit gate. */
export function seatWorkspaceRoot(
  vault: QueryConnection,
  { projectId, createdAt }: { readonly projectId: string; readonly createdAt: number },
): { readonly datastoreId: number | null; readonly seated: boolean } {
  const project = findProjectDatastore(vault, projectId);
  if (!project) return { datastoreId: null, seated: false };
  const { datastoreId, projectGuid } = project;
  const seed = buildWorkspaceRootSeed({ projectGuid, datastoreId, createdAt });
  const columns = Object.keys(seed);
  const { changes } = vault.run(
    `INSERT INTO block (${columns.join(", ")}) SELECT ${columns.map(() => "?").join(", ")}
     WHERE NOT EXISTS (SELECT 1 FROM block WHERE datastore = ? AND source_uid = ?)`,
    ...Object.values(seed),
    datastoreId,
    seed.source_uid,
  );
  return { datastoreId, seated: changes > 0 };
}

function findProjectDatastore(vault: QueryConnection, projectId: string): ProjectDatastore | undefined {
  if (!/^\d+$/.test(projectId)) return undefined;
  return vault.get<ProjectDatastore>(
    `SELECT project.guid AS projectGuid, datastore._id AS datastoreId, datastore.guid AS datastoreGuid
     FROM project JOIN datastore ON datastore._id = project.datastore_id
     WHERE project._id = ? AND datastore.source_domain = 'project'`,
    Number(projectId),
  );
}
