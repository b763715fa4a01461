import { arrayFilterStrategy } from "./array-filter-strategy.ts";
import { booleanFilterStrategy } from "./boolean-filter-strategy.ts";
import { columnFilterStrategies } from "./column-filter-strategy-registry.ts";
import { dateFilterStrategy } from "./date-filter-strategy.ts";
import { currencyFilterStrategy, numberFilterStrategy } from "./number-filter-strategies.ts";
import { multiSelectFilterStrategy, selectFilterStrategy } from "./select-filter-strategies.ts";
import { textFilterStrategy } from "./text-filter-strategy.ts";

export function registerColumnFilterStrategies(): void {
  columnFilterStrategies.register("text", textFilterStrategy);
  columnFilterStrategies.register("number", numberFilterStrategy);
  columnFilterStrategies.register("date", dateFilterStrategy);
  columnFilterStrategies.register("select", selectFilterStrategy);
  columnFilterStrategies.register("multiSelect", multiSelectFilterStrategy);
  columnFilterStrategies.register("currency", currencyFilterStrategy);
  columnFilterStrategies.register("boolean", booleanFilterStrategy);
  columnFilterStrategies.register("array", arrayFilterStrategy);
  // Code is searched like any other text.
  columnFilterStrategies.register("code", textFilterStrategy);
}
