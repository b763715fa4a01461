/*
 * Sorts the actions that a registry offers on one surface into tools for an agent and skips with a
 * reason. Each action goes through a chain of checks, and the first that fails gives the reason;
 * what passes becomes a catalog entry. Only then are the entries compared with one another, since
 * a clash of names shows only once all of them are known. The index receives the entries that are
 * left, both sorts of skips and the counts.
 */
import type { ActionSurface } from "../../../../../../shared/actions/action-capabilities.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ActionMetadata } from "../../../action-registry/action-metadata.ts";
import type { ActionRegistry } from "../../../action-registry/action-registry.ts";
import { toProviderToolName } from "../provider-tool-name.ts";
import { VaultIdNotStrippableError } from "../vault-id-not-strippable-error.ts";
import { describeAction, type ToolCatalogEntry } from "./tool-catalog-entry.ts";
import {
  type SkippedAction,
  type ToolAvailabilityContext,
  type ToolAvailabilityCounts,
  ToolCatalogIndex,
} from "./tool-catalog-index.ts";

export interface CatalogOptions {
  readonly surface?: ActionSurface;
  readonly actionIdFilter?: ((actionId: string) => boolean) | undefined;
  /** What the agent always has at hand, and what it finds by searching. Where it is limited by the first list alone, it can search for all of that. */
  readonly toolIds?: readonly string[] | undefined;
  readonly searchableToolIds?: readonly string[] | undefined;
  readonly availabilityContext?: ToolAvailabilityContext | undefined;
}

type CatalogSource = Pick<ActionRegistry, "discover" | "getDefinition">;
type Skip = Omit<SkippedAction, "actionId" | "providerName">;

/** Gathers the tools of one agent. What can't be offered is listed with its reason. */
export function buildToolCatalogIndex(
  registry: CatalogSource,
  options: CatalogOptions = {},
): ToolCatalogIndex {
  const { surface = "in-app", availabilityContext: context } = options;
  const skipped: SkippedAction[] = [];
  const entries: ToolCatalogEntry[] = [];
  for (const action of registry.discover({ surfaces: [surface] })) {
    const found = describeCandidate(registry, action, options);
    // A catalog entry has no `reason`, so this property tells a skip from an entry.
    if ("reason" in found) {
      skipped.push({ actionId: action.id, providerName: toProviderToolName(action.id), ...found });
    } else {
      entries.push(found);
    }
  }
  // Counted before collisions are taken out, so the totals still include tools that collide. Only
  // `cataloguedCount` is set anew below: of 10 entries with 2 in a collision, it becomes 8.
  const counts = countSkipped(skipped, entries.length);
  const collisions = findCollisions(entries);
  // A tool may collide under both of its names and then has two skips. Filtering by id removes it
  // whichever of them it has.
  const kept = entries.filter(
    ({ actionId }) => !collisions.some((collision) => collision.actionId === actionId),
  );
  return new ToolCatalogIndex(kept, {
    skipped: [...skipped, ...collisions],
    context,
    counts: { ...counts, cataloguedCount: kept.length },
  });
}

/**
 * Also the mark by which countSkipped knows these skips among others that are `filtered`, so both
 * places have to use this constant.
 */
const NOT_CONFIGURED = "excluded by toolIds";

/**
 * The order of the checks decides which reason is reported where several apply. The first one
 * gives no detail, and countSkipped relies on that to leave such actions out of its totals.
 */
function describeCandidate(
  registry: CatalogSource,
  { id, agentExposable }: ActionMetadata,
  { actionIdFilter, toolIds = [], searchableToolIds = [] }: CatalogOptions,
): ToolCatalogEntry | Skip {
  if (!agentExposable) return { reason: "filtered" };
  if (actionIdFilter && !actionIdFilter(id)) {
    return { reason: "agent-not-visible", detail: "excluded by agent action-id filter" };
  }
  const definition = registry.getDefinition(id);
  if (!definition) return { reason: "missing-definition" };
  const providerName = toProviderToolName(id);
  if (!providerName) return { reason: "invalid-provider-name" };
  // The lists may name a tool by its action id or by its provider name.
  const names = (ids: readonly string[]) => ids.includes(id) || ids.includes(providerName);
  const isToBeFound = names(searchableToolIds);
  // An empty `toolIds` sets no limit. With "a" in `toolIds` and "b" in `searchableToolIds`, both
  // stay, but only "b" can be searched for. With "a" in the first list and nothing in the second,
  // only "a" stays, and it is searchable.
  if (toolIds.length > 0 && !names(toolIds) && !isToBeFound)
    return { reason: "filtered", detail: NOT_CONFIGURED };
  try {
    const searchable = isToBeFound || searchableToolIds.length === 0;
    return { ...describeAction(definition, providerName), searchable };
  } catch (error) {
    // One action that can't be described costs only itself: its error becomes a skip, and the loop
    // goes on.
    if (error instanceof VaultIdNotStrippableError) return { reason: "vault-schema-unsafe" };
    return { reason: "filtered", detail: messageOf(error) };
  }
}

function countSkipped(skipped: readonly SkippedAction[], entryCount: number): ToolAvailabilityCounts {
  const count = (isCounted: (skip: SkippedAction) => boolean) => skipped.filter(isCounted).length;
  const hidden = count(({ reason, detail }) => reason === "filtered" && !detail);
  // With 10 entries and 5 skips, of which 2 are hidden and 1 is excluded by the action-id filter,
  // this is 13, and 12 are visible to the agent.
  const globalCount = entryCount + skipped.length - hidden;
  return {
    globalCount,
    agentVisibleCount: globalCount - count(({ reason }) => reason === "agent-not-visible"),
    configFilteredCount: count(({ detail }) => detail === NOT_CONFIGURED),
    vaultSchemaUnsafeCount: count(({ reason }) => reason === "vault-schema-unsafe"),
    cataloguedCount: entryCount,
  };
}

/** Nobody could tell which of them a model means, so none of them stays. */
function findCollisions(entries: readonly ToolCatalogEntry[]): SkippedAction[] {
  // `Map.groupBy` keeps the order of the entries, so the first of a group is the one that the
  // registry gave first.
  const byProviderName = Map.groupBy(entries, ({ providerName }) => providerName);
  const byNamespaceName = Map.groupBy(entries, ({ openai }) => openai.qualifiedName);
  return [
    ...describeCollisions(byProviderName, () => ({ reason: "provider-name-collision" })),
    ...describeCollisions(byNamespaceName, (namespaceName) => ({
      reason: "namespace-collision",
      namespaceName,
    })),
  ];
}

function describeCollisions(
  groups: ReadonlyMap<string, readonly ToolCatalogEntry[]>,
  describe: (name: string) => Skip,
): SkippedAction[] {
  // A name that only one entry has yields nothing. Otherwise the whole group is reported, the
  // first included, which then names itself as `priorActionId`.
  return [...groups].flatMap(([name, [first, ...others]]) =>
    first && others.length > 0
      ? [first, ...others].map(({ actionId, providerName }) => ({
          actionId,
          providerName,
          priorActionId: first.actionId,
          ...describe(name),
        }))
      : [],
  );
}
