import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import type { ActionInvocationContext } from "../action-registry/action-definition.ts";
import type { DatastoreKey } from "../datastore/datastore-queries.ts";
import type { DatastoreService } from "../datastore/datastore-service.ts";
import { coversDatastore, readingScopeOf } from "./reading-scope.ts";

export type DatastoreAccess = Pick<DatastoreService, "findDatastoreOpenToAi">;
export type DatastoreLookups = DatastoreAccess & Pick<DatastoreService, "getDatastoreById">;
type Invocation = Pick<ActionInvocationContext, "ctx" | "surface">;

/** For agents and AI programs outside, a datastore that is closed to them isn't there. */
export async function mayKnowDatastore(
  vaultId: string,
  datastore: string | DatastoreKey,
  invocation: Invocation,
  datastores: DatastoreAccess | undefined = findService(ServiceTokens.DatastoreSubsystem)?.service,
): Promise<boolean> {
  const reader = readingScopeOf(invocation, vaultId);
  if (!reader.isForAi) return true;
  const key = typeof datastore === "string" ? ({ column: "guid", value: datastore } as const) : datastore;
  const id = await datastores?.findDatastoreOpenToAi(vaultId, key);
  return typeof id === "number" && coversDatastore(reader, id);
}

/** The guid of a datastore that is there for the caller. Agents know each by its number as well, and may give that. */
export async function findDatastoreGuid(
  vaultId: string,
  name: string,
  invocation: Invocation,
  datastores: DatastoreLookups | undefined = findService(ServiceTokens.DatastoreSubsystem)?.service,
): Promise<string | undefined> {
  const id = /^\d+$/.test(name) ? Number(name) : undefined;
  const key = id === undefined ? name : ({ column: "_id", value: id } as const);
  if (!(await mayKnowDatastore(vaultId, key, invocation, datastores))) return undefined;
  return id === undefined ? name : (await datastores?.getDatastoreById(vaultId, id))?.guid;
}

/** Leaves out what is about datastores that aren't there for the caller. AI doesn't learn of what belongs to none, either. */
export async function keepWhatCallerMayKnow<Row extends { readonly datastoreGuid: string | null }>(
  rows: readonly Row[],
  vaultId: string,
  invocation: Invocation,
): Promise<Row[]> {
  if (!readingScopeOf(invocation, vaultId).isForAi) return [...rows];
  const known = new Set<string | null>();
  for (const guid of new Set(rows.map(({ datastoreGuid }) => datastoreGuid))) {
    if (guid !== null && (await mayKnowDatastore(vaultId, guid, invocation))) known.add(guid);
  }
  return rows.filter(({ datastoreGuid }) => known.has(datastoreGuid));
}
