import { z } from "zod";
import {
  ACTION_SURFACES,
  ACTION_TIERS,
  ACTION_TRUST_LEVELS,
  type ActionSurface,
  type ActionTier,
  CONCURRENCY_POLICIES,
  CONFIDENCES,
  SIDE_EFFECT_CLASSES,
} from "../../../../shared/actions/action-capabilities.ts";
import type { ActionDefinition, ActionRetryPolicy } from "./action-definition.ts";

export const DEFAULT_SURFACES: readonly ActionSurface[] = ["in-app"];
const DEFAULT_TIERS: readonly ActionTier[] = ACTION_TIERS;
const DEFAULT_TIMEOUT_MS = 30_000;
const DEFAULT_RETRY_POLICY: ActionRetryPolicy = {
  maxRetries: 0,
  backoffMs: 0,
  backoffMultiplier: 1,
  retryOn: "none",
};

const ID_PATTERN = /^[a-z][a-z0-9]*(\.[a-z][a-zA-Z0-9]*)+$/;
const ID_FORMAT =
  "Action ID must be in 'domain.verb' or 'domain.subdomain.verb' format (e.g. 'import.start', 'vault.query.filter')";

const Text = z.string().min(1);
const Flag = z.boolean().optional();
const Count = z.int().min(0);

export const DeclaredFieldsSchema = z.object({
  id: Text.regex(ID_PATTERN, ID_FORMAT),
  name: Text,
  description: Text,
  domain: Text,
  hitl: z
    .object({ agent: z.literal("required").optional(), plugin: z.literal("required").optional() })
    .optional(),
  vaultScoped: Flag,
  tags: z.array(z.string()).optional(),
  idempotent: Flag,
  longRunning: Flag,
  isQuery: Flag,
  surfaces: z.array(z.enum(ACTION_SURFACES)).optional(),
  agentExposable: Flag,
  tier: z.array(z.enum(ACTION_TIERS)).optional(),
  sideEffectClass: z.enum(SIDE_EFFECT_CLASSES).optional(),
  trustLevel: z.enum(ACTION_TRUST_LEVELS).optional(),
  retryPolicy: z
    .object({
      maxRetries: Count,
      backoffMs: Count,
      backoffMultiplier: z.number().min(0),
      retryOn: z.enum(["transient", "all", "none"]),
    })
    .optional(),
  timeoutMs: z.int().min(1).optional(),
  concurrencyPolicy: z.enum(CONCURRENCY_POLICIES).optional(),
  compensation: z.string().nullish(),
  estimatedCost: z
    .object({ expectedInputTokens: Count, expectedOutputTokens: Count, confidence: z.enum(CONFIDENCES) })
    .optional(),
  isCompensation: Flag,
  dataScope: z
    .discriminatedUnion("kind", [
      z.object({
        kind: z.literal("datastore-predicate"),
        field: z.enum(["scope", "filter"]),
        stripProjectPredicate: Flag,
      }),
      z.object({ kind: z.literal("custom"), readsNoDatastore: Flag, needsScope: Flag }),
    ])
    .optional(),
  scopePolicy: z.object({ requiredOnMcp: Flag, requiredOnAgentActor: Flag }).optional(),
});

type DefaultedField =
  | "surfaces"
  | "agentExposable"
  | "tier"
  | "sideEffectClass"
  | "trustLevel"
  | "requiresApproval"
  | "retryPolicy"
  | "timeoutMs"
  | "concurrencyPolicy"
  | "compensation"
  | "compensationImplemented"
  | "isCompensation";

/** A definition as the registry keeps it, with every default filled in. */
export type PreparedActionDefinition = ActionDefinition & Required<Pick<ActionDefinition, DefaultedField>>;

/** Checks a definition and fills its defaults. The first rule that it breaks is thrown. */
export function prepareActionDefinition(
  definition: ActionDefinition,
  isRegistered: (actionId: string) => boolean,
): PreparedActionDefinition {
  const { id, domain, requiresApproval } = definition;
  const declared = DeclaredFieldsSchema.safeParse(definition);
  if (!declared.success) {
    const messages = declared.error.issues.map(({ message }) => message).join(", ");
    throw new Error(`Invalid action definition '${id}': ${messages}`);
  }
  if (typeof definition.execute !== "function") {
    throw new Error(`Action '${id}' must have an execute function`);
  }
  if (!canValidate(definition.inputSchema)) throw new Error(`Action '${id}' must have a valid input schema`);
  if (!canValidate(definition.outputSchema))
    throw new Error(`Action '${id}' must have a valid output schema`);
  const [prefix] = id.split(".");
  if (prefix !== domain) {
    throw new Error(`Action '${id}' has domain '${domain}' but ID prefix is '${prefix}'`);
  }
  if (isRegistered(id)) throw new Error(`Action '${id}' is already registered`);
  if (!["undefined", "boolean", "function"].includes(typeof requiresApproval)) {
    throw new Error(`Action '${id}' has invalid requiresApproval: must be a boolean or a predicate function`);
  }
  const prepared = applyActionDefaults(definition);
  refuseContradictions(prepared);
  return prepared;
}

export function applyActionDefaults(definition: ActionDefinition): PreparedActionDefinition {
  const { sideEffectClass = "read", isCompensation = false } = definition;
  return {
    ...definition,
    sideEffectClass,
    isCompensation,
    surfaces: definition.surfaces ?? (isCompensation ? ["internal"] : DEFAULT_SURFACES),
    agentExposable: definition.agentExposable ?? true,
    tier: definition.tier ?? DEFAULT_TIERS,
    trustLevel: definition.trustLevel ?? "sandboxed",
    requiresApproval: definition.requiresApproval ?? sideEffectClass === "destructive",
    retryPolicy: definition.retryPolicy ?? DEFAULT_RETRY_POLICY,
    timeoutMs: definition.timeoutMs ?? DEFAULT_TIMEOUT_MS,
    concurrencyPolicy: definition.concurrencyPolicy ?? "parallel",
    compensation: definition.compensation ?? null,
    compensationImplemented: definition.compensationImplemented ?? true,
  };
}

function refuseContradictions(definition: PreparedActionDefinition): void {
  const { id, sideEffectClass, requiresApproval, isCompensation, compensation, surfaces } = definition;
  if (sideEffectClass === "destructive" && !requiresApproval) {
    throw new Error(
      `Action '${id}' is destructive but requiresApproval is falsy; destructive actions must require approval`,
    );
  }
  if (isCompensation && compensation !== null) {
    throw new Error(
      `Action '${id}' is a compensation but declares its own compensation; compensations cannot chain`,
    );
  }
  if (surfaces.length === 0) {
    throw new Error(`Action '${id}' has an empty surfaces list; at least one surface is required`);
  }
}

function canValidate(schema: unknown): boolean {
  return typeof (schema as { safeParseAsync?: unknown } | null | undefined)?.safeParseAsync === "function";
}
