/*
 * Demands that an input names its datastores where the action's policy asks for that, be it for
 * the surface "mcp" or for agents.
 */
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import { isRecord } from "../../../../../shared/values.ts";
import type { ActionScopePolicy } from "../action-definition.ts";

export type ScopePolicyVerdict =
  | { readonly action: "allow" }
  | { readonly action: "scope-required"; readonly reason: "missing-scope" | "empty-scope" };

interface ScopeQuestion {
  readonly scopePolicy?: ActionScopePolicy;
  readonly surface?: ActionSurface;
  readonly contextType: string;
  readonly input: unknown;
}

export function evaluateScopePolicyGate(question: ScopeQuestion): ScopePolicyVerdict {
  const { scopePolicy, surface, contextType, input } = question;
  // Either condition is enough, so an agent in the application can be held to a scope without any
  // surface given.
  const applies =
    (scopePolicy?.requiredOnMcp && surface === "mcp") ||
    (scopePolicy?.requiredOnAgentActor && contextType === "agent");
  if (!applies) return { action: "allow" };
  const scope = isRecord(input) ? input.scope : undefined;
  if (scope === undefined || scope === null) return { action: "scope-required", reason: "missing-scope" };
  const ids = isRecord(scope) ? scope.datastoreIds : undefined;
  // A scope that is no record ends here too, as an empty one. Only the length of the list counts;
  // the ids themselves aren't looked at.
  if (!Array.isArray(ids) || ids.length === 0) return { action: "scope-required", reason: "empty-scope" };
  return { action: "allow" };
}
