import type {
  ResearchHit,
  VaultQueryEnvelope,
} from "../../../../../shared/vault-query/vault-query-envelope.ts";

interface Answer<Hit> {
  readonly hits?: readonly Hit[];
  readonly appliedFilters: Readonly<Record<string, unknown>>;
  readonly limitations: readonly string[];
  readonly derivationMethod?: string;
}

/** What a read of certain blocks answers. */
export function structuralEnvelope<Hit extends ResearchHit>({
  hits = [],
  appliedFilters,
  limitations,
  derivationMethod = "structural",
}: Answer<Hit>) {
  return {
    hits: [...hits],
    derivation_method: derivationMethod,
    scope: {
      applied_filters: { ...appliedFilters },
      datastores_searched: [...new Set(hits.map(({ datastoreId }) => datastoreId))],
      excluded: [],
    },
    limitations: [...limitations],
  } satisfies VaultQueryEnvelope<Hit>;
}

/** A block that the caller may not see is missing like any other. */
export function listMissingIds(ids: readonly number[], hits: readonly ResearchHit[]): string[] {
  const found = new Set(hits.map(({ id }) => id));
  return ids.filter((id) => !found.has(id)).map((id) => `ids-not-found:${id}`);
}
