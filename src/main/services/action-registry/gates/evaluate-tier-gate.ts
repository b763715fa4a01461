/*
 * Compares the actor's tier with those that an action is open to, unless the actor is exempt or
 * the action names none.
 */
import type { ActionTier } from "../../../../../shared/actions/action-capabilities.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";

export type TierVerdict =
  | { readonly action: "allow" }
  | { readonly action: "deny"; readonly reason: "unknown-tier" }
  | { readonly action: "tier-exceeded"; readonly requiredTier: readonly ActionTier[] };

interface TierQuestion {
  readonly action: Pick<PreparedActionDefinition, "tier">;
  readonly actor: Pick<ExecutionContext, "type" | "tier" | "trustLevel">;
}

export function evaluateTierGate({ action, actor }: TierQuestion): TierVerdict {
  const { type, tier, trustLevel } = actor;
  const isExempt = type === "user" || type === "app" || (type === "agent" && trustLevel === "trusted");
  // This comes before the look at the actor's tier, so that an actor without one can still use
  // actions that ask for none.
  if (isExempt || action.tier.length === 0) return { action: "allow" };
  if (!tier) return { action: "deny", reason: "unknown-tier" };
  // Tiers have no ranking here: a tier passes only if the action lists it.
  if (action.tier.includes(tier)) return { action: "allow" };
  return { action: "tier-exceeded", requiredTier: [...action.tier] };
}
