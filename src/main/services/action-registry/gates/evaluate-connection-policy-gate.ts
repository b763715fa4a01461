/*
 * Finds out whether an agent that is reached from outside may run an action, must have it
 * confirmed, or is kept from it.
 */
import type { SideEffectClass } from "../../../../../shared/actions/action-capabilities.ts";
import type { PreparedActionDefinition } from "../prepare-action-definition.ts";

const POLICIES = ["allow", "confirm", "block"] as const;

export type ConnectionActionPolicy = (typeof POLICIES)[number];

/** Gives what the user has set for an agent that is reached from outside, by action id. */
export type ConnectionPolicies = (
  agentId: string,
) => Promise<Readonly<Record<string, ConnectionActionPolicy>> | null>;

const LEAST_PRIVILEGE: Readonly<Record<SideEffectClass, ConnectionActionPolicy>> = {
  read: "allow",
  write: "confirm",
  destructive: "block",
};

export function evaluateConnectionPolicyGate(
  { id, sideEffectClass }: Pick<PreparedActionDefinition, "id" | "sideEffectClass">,
  policies: Readonly<Record<string, string>> | null | undefined,
): ConnectionActionPolicy {
  // The policies come as plain strings, so a word that isn't among the three counts as none set:
  // "ask" for a destructive action ends in "block".
  return POLICIES.find((policy) => policy === policies?.[id]) ?? LEAST_PRIVILEGE[sideEffectClass];
}
