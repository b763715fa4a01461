import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import type { DatastoreService } from "./datastore-service.ts";

export type DatastoreAccess = Pick<DatastoreService, "findDatastoreOpenToAi">;

/** For agents and AI programs outside, a datastore that is closed to them isn't there. */
export async function mayKnowDatastore(
  vaultId: string,
  guid: string,
  { ctx, surface }: Pick<ActionInvocationContext, "ctx" | "surface">,
  datastores: DatastoreAccess | undefined = findService(ServiceTokens.DatastoreSubsystem)?.service,
): Promise<boolean> {
  if (!actsForAnAgent(ctx.type, surface)) return true;
  const id = await datastores?.findDatastoreOpenToAi(vaultId, { column: "guid", value: guid });
  if (typeof id !== "number") return false;
  const { datastoreScope: scope } = ctx.capabilities.data;
  return (
    !scope || (toVaultId(scope.vaultId) === toVaultId(vaultId) && scope.datastoreIds.includes(String(id)))
  );
}
