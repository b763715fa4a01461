import type { ActionInvocationContext } from "../../action-registry/action-definition.ts";
import { readingScopeOf } from "../../reading-scope/reading-scope.ts";

/** Who asks, and where from. */
export type GraphCaller = Pick<ActionInvocationContext, "ctx" | "surface">;

/** The datastores that a question names, by their row keys written as decimal strings. */
export interface RequestScope {
  readonly datastoreIds: readonly string[];
}

/** The datastores whose blocks a question may go by. An empty list means that there is no answer. */
export type EffectiveScope = "unrestricted" | { readonly datastoreIds: readonly number[] };

/** A question can narrow what its caller may know, but never widen it. */
export function resolveEffectiveScope(
  caller: GraphCaller,
  vaultId: string,
  request?: RequestScope,
): EffectiveScope {
  if (caller.ctx.type === "app") return "unrestricted";
  const { datastoreIds: granted } = readingScopeOf(caller, vaultId);
  const wanted = request?.datastoreIds.length ? request.datastoreIds.map(Number) : undefined;
  if (!granted) return wanted ? { datastoreIds: wanted } : "unrestricted";
  return { datastoreIds: wanted ? wanted.filter((id) => granted.includes(id)) : granted };
}
