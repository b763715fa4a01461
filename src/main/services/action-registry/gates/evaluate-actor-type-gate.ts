/*
 * Decides by the actor's type, and for agents also by the surface, whether an action may run, has
 * to wait for a person, or is denied.
 */
import type { ActionSurface } from "../../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { ActionDefinition } from "../action-definition.ts";
import { isActorType } from "../is-actor-type.ts";
import { actsForAnAgent } from "./acts-for-an-agent.ts";

export type ActorTypeVerdict =
  { readonly action: "allow" | "hitl-required" } | { readonly action: "deny"; readonly reason: string };

export function evaluateActorTypeGate(
  { hitl }: Pick<ActionDefinition, "hitl">,
  { type }: Pick<ExecutionContext, "type">,
  surface?: ActionSurface,
): ActorTypeVerdict {
  if (!isActorType(type)) {
    return { action: "deny", reason: `Unknown actor type '${type}' is not permitted` };
  }
  // A user who comes over "mcp" falls under the rule for agents. The rule for plugins looks at the
  // actor's type alone, whatever the surface.
  const mustAsk =
    (hitl?.agent === "required" && actsForAnAgent(type, surface)) ||
    (hitl?.plugin === "required" && type === "plugin");
  return { action: mustAsk ? "hitl-required" : "allow" };
}
