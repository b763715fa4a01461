/*
 * Keeps the tools of a run in a fixed order, with lookups by action id, provider name and OpenAI
 * name, and carries along which actions were left out and why. The constructor builds all of it
 * from one list, and the methods only read. Names have to be unique in that list, since a map
 * keeps the later of two entries with the same key; buildToolCatalogIndex takes colliding tools
 * out beforehand.
 */
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import type { ToolCatalogEntry } from "./tool-catalog-entry.ts";

/** For whom a catalog was narrowed. */
export interface ToolAvailabilityContext {
  readonly agentId: string;
  readonly provider: string;
  readonly privacyMode: string;
  /** None where the agent may use every action. */
  readonly actionIdAllowlist?: readonly string[] | undefined;
  readonly toolIds: readonly string[];
  readonly searchableToolIds: readonly string[];
}

/** How many tools were left after each step. */
export interface ToolAvailabilityCounts {
  readonly globalCount: number;
  readonly agentVisibleCount: number;
  /** Left out by the agent's own list of tools. */
  readonly configFilteredCount: number;
  readonly vaultSchemaUnsafeCount: number;
  /**
   * What is left once colliding tools are gone too; `globalCount` and `agentVisibleCount` still
   * include those.
   */
  readonly cataloguedCount: number;
}

export interface SkippedAction {
  readonly actionId: string;
  /**
   * Missing where the id yields no usable name.
   */
  readonly providerName?: string | undefined;
  readonly reason:
    | "filtered"
    | "agent-not-visible"
    | "missing-definition"
    | "invalid-provider-name"
    | "vault-schema-unsafe"
    | "provider-name-collision"
    | "namespace-collision";
  readonly detail?: string;
  /** The first action that has the same name. */
  readonly priorActionId?: string;
  /**
   * The qualified name that several tools share, given only for a `namespace-collision`.
   */
  readonly namespaceName?: string;
}

interface Availability {
  readonly skipped?: readonly SkippedAction[];
  readonly counts?: ToolAvailabilityCounts;
  readonly context?: ToolAvailabilityContext | undefined;
}

/** The tools that one run may use, ordered by the ids of their actions. It never changes. */
export class ToolCatalogIndex {
  readonly entries: readonly ToolCatalogEntry[];
  readonly skipped: readonly SkippedAction[];
  readonly availabilityCounts: ToolAvailabilityCounts;
  readonly availabilityContext: ToolAvailabilityContext | undefined;
  readonly #byActionId: ReadonlyMap<string, ToolCatalogEntry>;
  readonly #byProviderName: ReadonlyMap<string, ToolCatalogEntry>;
  readonly #byOpenAIName: ReadonlyMap<string, ToolCatalogEntry>;

  constructor(entries: readonly ToolCatalogEntry[], { skipped = [], counts, context }: Availability = {}) {
    // Sorts a copy, so the caller's array stays as it is. Ids are compared by code units and not
    // by the rules of a language, which gives the same order everywhere; rankToolCatalog falls
    // back on it for equal scores.
    this.entries = entries.toSorted((a, b) => (a.actionId < b.actionId ? -1 : 1));
    this.skipped = skipped;
    // Without counts, nothing is taken to have been left out, so the totals are all the number of
    // entries.
    this.availabilityCounts = counts ?? {
      globalCount: entries.length,
      agentVisibleCount: entries.length,
      cataloguedCount: entries.length,
      configFilteredCount: 0,
      vaultSchemaUnsafeCount: 0,
    };
    this.availabilityContext = context;
    this.#byActionId = new Map(entries.map((entry) => [entry.actionId, entry]));
    this.#byProviderName = new Map(entries.map((entry) => [entry.providerName, entry]));
    this.#byOpenAIName = new Map(entries.map((entry) => [entry.openai.qualifiedName, entry]));
  }

  get size(): number {
    return this.entries.length;
  }

  /**
   * An arrow function, so that it can be passed on by itself and still reach the map of this
   * index.
   */
  readonly hasTool: HasTool = (actionId) => this.#byActionId.has(actionId);

  getByActionId(actionId: string): ToolCatalogEntry | undefined {
    return this.#byActionId.get(actionId);
  }

  getByProviderName(providerName: string): ToolCatalogEntry | undefined {
    return this.#byProviderName.get(providerName);
  }

  /**
   * Gives undefined for a tool that was skipped, just as for a name that doesn't exist.
   */
  getActionIdForProviderName(providerName: string): string | undefined {
    return this.getByProviderName(providerName)?.actionId;
  }

  /**
   * Joins the parts with a dot as toOpenAIName does; if one of them changes, the other has to
   * follow.
   */
  getByOpenAIName(namespace: string, functionName: string): ToolCatalogEntry | undefined {
    return this.#byOpenAIName.get(`${namespace}.${functionName}`);
  }
}
