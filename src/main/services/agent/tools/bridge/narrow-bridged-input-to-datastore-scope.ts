import { isRecord } from "../../../../../../shared/values.ts";
import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import {
  type DataScopeVerdict,
  narrowToDatastores,
} from "../../../action-registry/gates/enforce-action-data-scope.ts";

/** Which field of an action's input names the datastores that it reads, as the action's `dataScope` says too. */
export const BRIDGE_DATASTORE_PREDICATE_FIELDS: Readonly<Record<string, "scope" | "filter">> = {
  "vault.search.lexical": "scope",
  "vault.query.filter": "filter",
  "vault.query.count": "filter",
  "vault.aggregate.temporal": "filter",
  "vault.aggregate.dimension": "filter",
};

/**
 * Keeps what a model asks for to the datastores of its run. The registry does so with every caller; here, a model learns
 * at once that it asks for the wrong ones.
 */
export function narrowBridgedInputToDatastoreScope(
  actionId: string,
  input: unknown,
  scope: Pick<DatastoreScope, "datastoreIds" | "searchRuleIds">,
): DataScopeVerdict {
  const field = BRIDGE_DATASTORE_PREDICATE_FIELDS[actionId];
  // An empty scope is refused by the gates of the action.
  if (!field || !isRecord(input) || scope.datastoreIds.length === 0) return { allowed: true, input };
  return narrowToDatastores(input, { field, stripProjectPredicate: field === "scope" }, scope);
}
