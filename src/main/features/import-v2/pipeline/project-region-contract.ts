import type { WorkerDbClient } from "../../../database/worker/worker-db-client.ts";
import { ImportError, ImportErrorCode } from "../framework/import-error.ts";
import type { PipelineContext } from "../framework/pipeline-context.ts";
import type { RegionScope } from "../framework/region-scope.ts";
import { WORKSPACE_ROOT_METADATA_TYPE } from "../shared/workspace-region.ts";

interface RegionRootRow {
  readonly container: number | null;
  readonly root_id: number | null;
  readonly metadataType: string | null;
}

/**
 * A project's datastore holds its documents beside its workspace. An import knows only the workspace, so without the
 * right region it would delete all documents.
 */
export async function enforceProjectDatastoreRegionScope(
  context: PipelineContext,
  dbClient: WorkerDbClient,
  datastoreId: number,
  regionScope?: RegionScope,
): Promise<void> {
  const { rows } = await dbClient.execute("SELECT source_domain FROM datastore WHERE _id = ?", [datastoreId]);
  const sourceDomain = rows[0]?.source_domain;
  if (sourceDomain !== "project") return;
  if (regionScope) {
    await assertRegionScopeIsWorkspaceRoot(context, dbClient, datastoreId, regionScope);
    return;
  }
  const details = { datastoreId, sourceDomain };
  context.logger.error(
    "Refused to reconcile a project:// datastore without a regionScope — aborting before diff",
    undefined,
    details,
  );
  throw new ImportError(
    ImportErrorCode.PROJECT_DATASTORE_RECONCILE_REQUIRES_REGION_SCOPE,
    `Refused to reconcile project datastore ${datastoreId} without a regionScope: an unscoped reconcile of a` +
      " project:// datastore would tombstone every document block.",
    details,
  );
}

async function assertRegionScopeIsWorkspaceRoot(
  context: PipelineContext,
  dbClient: WorkerDbClient,
  datastoreId: number,
  { rootId }: RegionScope,
): Promise<void> {
  const { rows } = await dbClient.execute(
    `SELECT container, root_id, iif(json_valid(metadata), json_extract(metadata, '$.type'), NULL) AS metadataType
     FROM block WHERE _id = ? AND datastore = ?`,
    [rootId, datastoreId],
  );
  const root = rows[0] as RegionRootRow | undefined;
  const isRegionRoot = root?.container === null && root.root_id === null;
  if (isRegionRoot && root.metadataType === WORKSPACE_ROOT_METADATA_TYPE) return;

  const details = {
    datastoreId,
    rootId,
    rowFound: root !== undefined,
    metadataType: root?.metadataType ?? null,
  };
  context.logger.error(
    "Refused to reconcile a project:// datastore with a regionScope whose rootId is not the seated workspace_root" +
      " — aborting before diff",
    undefined,
    details,
  );
  throw new ImportError(
    ImportErrorCode.PROJECT_DATASTORE_REGION_SCOPE_NOT_WORKSPACE_ROOT,
    `Refused to reconcile project datastore ${datastoreId}: regionScope.rootId ${rootId} does not resolve to the` +
      ` datastore's seated workspace_root (metadata.type='${WORKSPACE_ROOT_METADATA_TYPE}', a region root with null` +
      " container/root_id). A wrong-region scope would load the document subtree into previous_state and tombstone" +
      " every document block.",
    details,
  );
}
