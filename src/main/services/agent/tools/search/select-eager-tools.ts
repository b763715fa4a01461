import type { ToolCatalogEntry } from "../catalog/tool-catalog-entry.ts";

/** Nearly every question begins with it. */
const ALWAYS_EAGER: ReadonlySet<string> = new Set(["vault.search.lexical"]);

/** What a conversation about the user's records mostly needs next, in this order. */
const PREFERRED: readonly string[] = [
  "vault.getDocument",
  "block.hydrate.content",
  "navigation.blockHierarchy",
  "vault.query.filter",
  "vault.query.count",
  "vault.get.byIds",
  "vault.cite",
  "datastore.list",
  "vault.aggregate.temporal",
  "vault.aggregate.dimension",
  "vault.refineSearch",
  "block.hydrate.context",
  "graph.read.findNode",
  "collection.read",
  "navigation.blockDetails",
  "navigation.getBlockContext",
  "block.hydrate.meaning",
  "block.hydrate.provenance",
  "block.resolveFile",
  "resource.resolveBytes",
];

/** The tools that a model sees without searching, ordered by the ids of their actions. */
export function selectEagerTools(
  eligible: readonly ToolCatalogEntry[],
  budget: number,
  loadedActionIds: ReadonlySet<string>,
): ToolCatalogEntry[] {
  const candidates = eligible.filter(({ actionId }) => !loadedActionIds.has(actionId));
  const eager = new Set(candidates.filter((entry) => !entry.searchable || ALWAYS_EAGER.has(entry.actionId)));
  const preferred = candidates.filter(isPreferred).toSorted((a, b) => rank(a) - rank(b));
  const others = candidates.filter((entry) => !isPreferred(entry) && !isBarred(entry));
  const [reading, writing] = [true, false].map((reads) =>
    others.filter(({ sideEffectClass }) => (sideEffectClass === "read") === reads),
  );
  for (const entry of [...preferred, ...(reading ?? []), ...(writing ?? [])]) {
    if (eager.size >= budget) break;
    eager.add(entry);
  }
  return candidates.filter((entry) => eager.has(entry));
}

const rank = ({ actionId }: ToolCatalogEntry) => PREFERRED.indexOf(actionId);
const isPreferred = (entry: ToolCatalogEntry) => rank(entry) >= 0;

/** What destroys something, or only tells of the assistant's own work, is offered to a model that looks for it. */
const isBarred = ({ sideEffectClass, domain }: ToolCatalogEntry) =>
  sideEffectClass === "destructive" || domain === "action" || domain === "agent";
