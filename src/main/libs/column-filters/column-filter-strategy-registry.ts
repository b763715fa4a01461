import type { ColumnFilterStrategy } from "./column-filter-strategy.ts";

/** Knows how the cells of each type of column are filtered. */
export class ColumnFilterStrategyRegistry {
  readonly #strategies = new Map<string, ColumnFilterStrategy>();

  /** Replaces an earlier strategy for the type. */
  register(type: string, strategy: ColumnFilterStrategy): void {
    this.#strategies.set(type, strategy);
  }

  get(type: string): ColumnFilterStrategy | undefined {
    return this.#strategies.get(type);
  }
}

/** The one of this process. */
export const columnFilterStrategies = new ColumnFilterStrategyRegistry();
