import type { ExportStartRequest } from "../../../../../shared/exports/export-requests.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { DatastoreService } from "../../datastore/datastore-service.ts";
import { mayKnowDatastore } from "../../datastore/may-know-datastore.ts";

export type DatastoreLookups = Pick<DatastoreService, "findDatastoreOpenToAi" | "getDatastoreByGuid">;
type Invocation = Pick<ActionInvocationContext, "ctx" | "surface">;

/** Who asks, as the invocation tells it. Only the window has to show that its user chose the folder. */
export function callerTypeOf({ ctx, surface = "internal" }: Invocation): string {
  if (ctx.type !== "user") return ctx.type;
  return surface === "in-app" ? "renderer" : surface;
}

/** For agents and AI programs outside, a datastore that is closed to them isn't there. */
export async function mayExport(
  { datastoreId }: Pick<ExportStartRequest, "datastoreId">,
  invocation: Invocation,
  datastores: DatastoreLookups,
): Promise<boolean> {
  const { ctx, surface } = invocation;
  if (!actsForAnAgent(ctx.type, surface)) return true;
  const vaultId = ctx.environment.activeVaultId;
  if (!vaultId) return false;
  return mayKnowDatastore(vaultId, datastoreId, invocation, datastores);
}
