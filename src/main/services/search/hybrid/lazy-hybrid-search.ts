import type { HybridSearch } from "../hybrid-search.ts";
import type { HybridSearchParts, HybridSearchService } from "./hybrid-search-service.ts";

/** Loads what a search by meaning takes with the first one. */
export class LazyHybridSearch implements HybridSearch {
  readonly #findParts: () => HybridSearchParts;
  #service: HybridSearchService | undefined;

  constructor(findParts: () => HybridSearchParts) {
    this.#findParts = findParts;
  }

  async search(...request: Parameters<HybridSearch["search"]>): ReturnType<HybridSearch["search"]> {
    const { HybridSearchService } = await import("./hybrid-search-service.ts");
    this.#service ??= new HybridSearchService(this.#findParts());
    return this.#service.search(...request);
  }
}
