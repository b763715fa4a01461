/*
 * Makes from an action's definition the entry under which a tool is offered and found.
 * describeAction derives the input schema, the names and the words for searching, and copies the
 * traits of the action beside them. The entry is kept for each definition object, so catalogs that
 * are built from the same definitions share this work. Whether a tool is searchable depends on the
 * agent, so that is left out here and added by the caller to a copy.
 */
import { isRecord } from "../../../../../../shared/values.ts";
import type { ActionHitlPolicy } from "../../../action-registry/action-definition.ts";
import type { PreparedActionDefinition } from "../../../action-registry/prepare-action-definition.ts";
import type { AnswerForModels } from "../../../vault-query/tool-results/projected-tool-result.ts";
import { describeToolInput, type ToolInputSchema } from "../describe-tool-input.ts";
import { tokenizeToolQuery } from "./tokenize-tool-query.ts";

type CopiedField =
  | "name"
  | "description"
  | "domain"
  | "sideEffectClass"
  | "trustLevel"
  | "surfaces"
  | "tier"
  | "timeoutMs"
  | "concurrencyPolicy"
  | "compensation"
  | "isCompensation"
  | "estimatedCost";

/** A tool as it can be found: what an agent may call, and the words that lead there. */
export interface ToolCatalogEntry extends Pick<PreparedActionDefinition, CopiedField> {
  readonly actionId: string;
  readonly providerName: string;
  readonly tags: readonly string[];
  readonly vaultScoped: boolean;
  readonly idempotent: boolean;
  readonly longRunning: boolean;
  readonly requiresApproval: boolean;
  readonly hitl?: ActionHitlPolicy | undefined;
  readonly inputSchema: ToolInputSchema;
  readonly parameters: readonly { readonly name: string; readonly description: string }[];
  readonly findRest?: AnswerForModels["findRest"];
  /**
   * Patterns are tested against this text as it stands. `searchTokens` holds its words in the form
   * that tokenizeToolQuery gives them.
   */
  readonly searchText: string;
  readonly searchTokens: readonly string[];
  readonly openai: OpenAIToolName;
  /** Whether the agent may be left to find it by searching. */
  readonly searchable: boolean;
  readonly privacy: { readonly modelFacingVaultId: false; readonly providerVisible: "descriptor" };
}

export interface OpenAIToolName {
  readonly namespace: string;
  readonly functionName: string;
  readonly qualifiedName: string;
}

type DescribedAction = Omit<ToolCatalogEntry, "searchable">;

/**
 * The keys are held weakly, so an entry can go once its definition is gone. A definition changed
 * in place would keep its old entry.
 */
const described = new WeakMap<PreparedActionDefinition, DescribedAction>();

/** Throws where an action has no form that a model could be offered. */
export function describeAction(action: PreparedActionDefinition, providerName: string): DescribedAction {
  // The provider name isn't part of the key: a second call with another name would get the entry
  // with the first. Callers therefore have to derive the name from the action's id in the same
  // way.
  const known = described.get(action);
  if (known) return known;
  const { id: actionId, name, description, domain, tags = [], hitl } = action;
  // May throw, and does so before anything is stored. An action that fails while described ahead
  // of time thus fails again, with its error, when a catalog is built.
  const inputSchema = describeToolInput(action);
  // A parameter without a description of its own gets an empty one, so that it can still be found
  // by its name.
  const parameters = Object.entries(inputSchema.properties).map(([parameter, schema]) => ({
    name: parameter,
    description: (isRecord(schema) && typeof schema.description === "string" && schema.description) || "",
  }));
  const openai = toOpenAIName(actionId, domain);
  const { findRest } = action.forModels ?? {};
  const searchText = [
    actionId,
    providerName,
    openai.qualifiedName,
    name,
    description,
    domain,
    action.sideEffectClass,
    ...tags,
    ...parameters.flatMap((parameter) => [parameter.name, parameter.description]),
  ].join(" ");
  // Lists are copied, so that later changes to those of the definition don't reach the entry.
  // Optional parts are left out altogether where the action has none.
  const entry: DescribedAction = {
    actionId,
    providerName,
    name,
    description,
    domain,
    tags: [...tags],
    vaultScoped: action.vaultScoped ?? false,
    idempotent: action.idempotent ?? false,
    longRunning: action.longRunning ?? false,
    isCompensation: action.isCompensation,
    sideEffectClass: action.sideEffectClass,
    trustLevel: action.trustLevel,
    requiresApproval: Boolean(action.requiresApproval),
    surfaces: [...action.surfaces],
    tier: [...action.tier],
    timeoutMs: action.timeoutMs,
    concurrencyPolicy: action.concurrencyPolicy,
    compensation: action.compensation,
    ...(hitl && { hitl: { ...hitl } }),
    ...(action.estimatedCost && { estimatedCost: action.estimatedCost }),
    inputSchema,
    parameters,
    ...(findRest && { findRest }),
    searchText,
    searchTokens: tokenizeToolQuery(searchText),
    openai,
    privacy: { modelFacingVaultId: false, providerVisible: "descriptor" },
  };
  described.set(action, entry);
  return entry;
}

/**
 * Relies on the id beginning with its domain and a dot: `vault.search.lexical` in `vault` gives
 * `search_lexical`, and `vault.search_lexical` as the qualified name. An id that already has the
 * underscore would give the same name, which buildToolCatalogIndex treats as a collision.
 */
function toOpenAIName(actionId: string, namespace: string): OpenAIToolName {
  const functionName = actionId.slice(namespace.length + 1).replaceAll(".", "_");
  return { namespace, functionName, qualifiedName: `${namespace}.${functionName}` };
}
