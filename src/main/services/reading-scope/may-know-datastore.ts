import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import { toVaultId } from "../../database/vault-names.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import type { DatastoreService } from "../datastore/datastore-service.ts";

export type DatastoreAccess = Pick<DatastoreService, "findDatastoreOpenToAi">;
type Invocation = Pick<ActionInvocationContext, "ctx" | "surface">;

/** For agents and AI programs outside, a datastore that is closed to them isn't there. */
export async function mayKnowDatastore(
  vaultId: string,
  guid: string,
  { ctx, surface }: Invocation,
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

/** Leaves out what is about datastores that aren't there for the caller. */
export async function keepWhatCallerMayKnow<Row extends { readonly datastoreGuid: string | null }>(
  rows: readonly Row[],
  vaultId: string,
  invocation: Invocation,
): Promise<Row[]> {
  const known = new Set<string | null>([null]);
  for (const guid of new Set(rows.map(({ datastoreGuid }) => datastoreGuid))) {
    if (guid !== null && (await mayKnowDatastore(vaultId, guid, invocation))) known.add(guid);
  }
  return rows.filter(({ datastoreGuid }) => known.has(datastoreGuid));
}
