import type {
  ActionSurface,
  Confidence,
  SideEffectClass,
} from "../../../../shared/actions/action-capabilities.ts";

export type PolicyDecision = "allow" | "deny" | "hitl-required" | "hitl-rejected" | "hitl-timeout";

type WithDetails<Kind extends string, Details> = { readonly kind: Kind; readonly details: Details };

/** Why a gate decided as it did. It never holds what the caller sent or the action answered. */
export type DecisionReason =
  | {
      readonly kind:
        | "allowed"
        | "not-found"
        | "missing-surface"
        | "unknown-tier"
        | "blocked-for-connection"
        | "missing-estimate"
        | "too-many-questions"
        | "vault-required";
      readonly details?: null;
    }
  | WithDetails<"validation-failed", { readonly location: "input" | "output"; readonly issueCount: number }>
  | WithDetails<"unknown-actor-type" | "hitl-required", { readonly actorType: string }>
  | WithDetails<"unknown-surface", { readonly received: string }>
  | WithDetails<
      "surface-blocked",
      { readonly invocationSurface: string; readonly effectiveSurfaces: readonly ActionSurface[] }
    >
  | WithDetails<"tier-exceeded", { readonly requiredTier: readonly string[] }>
  | WithDetails<"scope-required" | "data-scope-denied", { readonly reason: string }>
  | WithDetails<"cost-preview-required", { readonly estimatedUsd: number; readonly confidence: Confidence }>
  | WithDetails<"hitl-rejected", { readonly reason?: string }>
  | WithDetails<"hitl-timeout", { readonly timeoutMs: number }>
  | WithDetails<
      "auto-approved-by-autonomy-memory",
      { readonly actorType: string; readonly sideEffectClass: SideEffectClass }
    >
  | WithDetails<
      "vault-scope-violation",
      { readonly actorAllowedVaults: readonly string[]; readonly requestedVaultId: string }
    >
  | WithDetails<"depth-exceeded", { readonly depth: number; readonly maxDepth: number }>
  | WithDetails<"execution-error", { readonly cause: string }>;
