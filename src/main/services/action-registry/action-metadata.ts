import type {
  ActionSurface,
  ActionTier,
  SideEffectClass,
} from "../../../../shared/actions/action-capabilities.ts";
import type { PreparedActionDefinition } from "./prepare-action-definition.ts";

type DescribedField =
  | "id"
  | "name"
  | "description"
  | "domain"
  | "hitl"
  | "vaultScoped"
  | "tags"
  | "idempotent"
  | "longRunning"
  | "surfaces"
  | "agentExposable"
  | "tier"
  | "sideEffectClass"
  | "trustLevel"
  | "timeoutMs"
  | "concurrencyPolicy"
  | "compensation"
  | "isCompensation"
  | "estimatedCost"
  | "dataScope"
  | "scopePolicy";

/** What a catalog tells about an action. */
export type ActionMetadata = Pick<PreparedActionDefinition, DescribedField> & {
  /** True also where only some inputs need an approval. */
  readonly requiresApproval: boolean;
};

/** Every given criterion must hold. An empty list is no criterion. */
export interface ActionDiscoveryFilter {
  readonly domain?: string;
  readonly tags?: readonly string[];
  readonly vaultScoped?: boolean;
  readonly idempotent?: boolean;
  readonly surfaces?: readonly ActionSurface[];
  readonly tier?: readonly ActionTier[];
  readonly sideEffectClass?: SideEffectClass;
}

export function toActionMetadata(definition: PreparedActionDefinition): ActionMetadata {
  const { hitl, tags, surfaces, tier } = definition;
  return {
    id: definition.id,
    name: definition.name,
    description: definition.description,
    domain: definition.domain,
    hitl: hitl && { ...hitl },
    vaultScoped: definition.vaultScoped,
    tags: tags && [...tags],
    idempotent: definition.idempotent,
    longRunning: definition.longRunning,
    surfaces: [...surfaces],
    agentExposable: definition.agentExposable,
    tier: [...tier],
    sideEffectClass: definition.sideEffectClass,
    trustLevel: definition.trustLevel,
    requiresApproval: Boolean(definition.requiresApproval),
    timeoutMs: definition.timeoutMs,
    concurrencyPolicy: definition.concurrencyPolicy,
    compensation: definition.compensation,
    isCompensation: definition.isCompensation,
    estimatedCost: definition.estimatedCost,
    dataScope: definition.dataScope,
    scopePolicy: definition.scopePolicy,
  };
}

export function matchesFilter(action: PreparedActionDefinition, filter: ActionDiscoveryFilter): boolean {
  return (
    isOrOpen(action.domain, filter.domain) &&
    isOrOpen(action.vaultScoped, filter.vaultScoped) &&
    isOrOpen(action.idempotent, filter.idempotent) &&
    isOrOpen(action.sideEffectClass, filter.sideEffectClass) &&
    sharesOrOpen(action.tags ?? [], filter.tags) &&
    sharesOrOpen(action.surfaces, filter.surfaces) &&
    (action.tier.length === 0 || sharesOrOpen(action.tier, filter.tier))
  );
}

function isOrOpen<Value>(value: Value, wanted?: Value): boolean {
  return wanted === undefined || value === wanted;
}

function sharesOrOpen<Value>(values: readonly Value[], wanted: readonly Value[] = []): boolean {
  return wanted.length === 0 || wanted.some((each) => values.includes(each));
}
