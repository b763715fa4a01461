import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";
import { intersectIdLists, type ScopeParams } from "../memory/scope/scope-params.ts";

/** What a workflow may read: whatever it is asked to, as far as the caller may read it. Undefined where that is everything. */
export function narrowWorkflowScope(
  requested: ScopeParams | undefined,
  invocation: ActionInvocationContext,
  vaultId: string,
): ScopeParams | undefined {
  const readable = readingScopeOf(invocation, vaultId).datastoreIds?.map(String);
  if (!readable) return requested;
  const { datastoreIds = readable } = requested ?? {};
  return { ...requested, datastoreIds: intersectIdLists(readable, datastoreIds.map(String)) };
}
