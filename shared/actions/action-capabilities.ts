/** Where an invocation comes from; "internal" is the application itself. */
export const ACTION_SURFACES = ["in-app", "mcp", "cli", "internal"] as const;
export const ACTION_TIERS = ["free", "pro"] as const;
export const ACTION_TRUST_LEVELS = ["trusted", "sandboxed", "restricted"] as const;
/** What an action does to stored data. */
export const SIDE_EFFECT_CLASSES = ["read", "write", "destructive"] as const;
export const CONCURRENCY_POLICIES = ["parallel", "sequential", "exclusive"] as const;
export const CONFIDENCES = ["low", "medium", "high"] as const;

/**
 * Indexing the tuple's type with `number` gives the union of its values: "in-app" | "mcp" | "cli"
 * | "internal". This needs the `as const` above, without which it would be plain `string`. A value
 * added to the list joins the type by itself.
 */
export type ActionSurface = (typeof ACTION_SURFACES)[number];
export type ActionTier = (typeof ACTION_TIERS)[number];
export type ActionTrustLevel = (typeof ACTION_TRUST_LEVELS)[number];
export type SideEffectClass = (typeof SIDE_EFFECT_CLASSES)[number];
export type ConcurrencyPolicy = (typeof CONCURRENCY_POLICIES)[number];
export type Confidence = (typeof CONFIDENCES)[number];
