import type { DatastoreScope } from "../../../../database/context/datastore-scope.ts";
import { isRecord } from "../../../../libs/parse-record.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import {
  type DataScopeVerdict,
  narrowToDatastores,
} from "../../../action-registry/gates/enforce-action-data-scope.ts";

/**
 * Keeps what a model asks for to the datastores of its run. The registry does so with every caller; here, a model learns
 * at once that it asks for the wrong ones.
 */
export function narrowBridgedInputToDatastoreScope(
  { dataScope }: Pick<ActionDefinition, "dataScope">,
  input: unknown,
  scope: Pick<DatastoreScope, "datastoreIds" | "searchRuleIds">,
): DataScopeVerdict {
  const isNarrowed = dataScope?.kind === "datastore-predicate" && isRecord(input);
  // An empty scope is refused by the gates of the action.
  if (!isNarrowed || scope.datastoreIds.length === 0) return { allowed: true, input };
  return narrowToDatastores(input, dataScope, scope);
}
