import type { ExportStartRequest } from "../../../../../shared/exports/export-requests.ts";
import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { actsForAnAgent } from "../../action-registry/gates/acts-for-an-agent.ts";
import type { DatastoreService } from "../../datastore/datastore-service.ts";
import {
  findDatastoreGuid,
  type DatastoreLookups as KnownDatastores,
} from "../../reading-scope/may-know-datastore.ts";
import { mayKnowTask } from "../../scheduler/may-know-task.ts";
import type { ScheduledTaskConfig } from "../../scheduler/scheduled-task-config.ts";

export type DatastoreLookups = KnownDatastores & Pick<DatastoreService, "getDatastoreByGuid">;
/** The vault and the datastore of an export or a schedule, as a task names them. */
export type ExportTarget = ScheduledTaskConfig["actionInput"];
type Invocation = Pick<ActionInvocationContext, "ctx" | "surface">;

/** Who asks, as the invocation tells it. Only the window has to show that its user chose the folder. */
export function callerTypeOf({ ctx, surface = "internal" }: Invocation): string {
  if (ctx.type !== "user") return ctx.type;
  return surface === "in-app" ? "renderer" : surface;
}

/** The request with the guid of its datastore, unless that isn't there for an agent or an AI program outside. */
export async function nameSource<Request extends Pick<ExportStartRequest, "datastoreId">>(
  request: Request,
  invocation: Invocation,
  datastores: DatastoreLookups,
): Promise<Request | undefined> {
  const { ctx, surface } = invocation;
  if (!actsForAnAgent(ctx.type, surface)) return request;
  const vaultId = ctx.environment.activeVaultId;
  const datastoreId =
    vaultId && (await findDatastoreGuid(vaultId, request.datastoreId, invocation, datastores));
  return datastoreId ? { ...request, datastoreId } : undefined;
}

/** Nor are exports and schedules of other vaults there for them. What isn't there at all is told by whoever looks for it. */
export const mayChange = async (
  target: ExportTarget | undefined,
  invocation: ActionInvocationContext,
  datastores: DatastoreLookups,
): Promise<boolean> => target === undefined || mayKnowTask({ actionInput: target }, invocation, datastores);
