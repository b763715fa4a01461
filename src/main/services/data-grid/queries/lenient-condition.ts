import { type RawBuilder, sql } from "kysely";
import { UI_FILTER_OPERATORS, type UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import type { NamedLogger } from "../../../core/logging/named-logger.ts";
import { buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";

export interface LenientFilter extends UiFilter {
  /** What is filtered, for the log. */
  readonly entity: string;
  readonly toStored: (value: unknown) => unknown;
}

/** Unlike filters on columns, one that can't be applied is left out with a warning, and an empty list finds nothing. */
export function buildLenientCondition(
  expression: RawBuilder<unknown>,
  { entity, toStored, field, operator, value }: LenientFilter,
  logger: NamedLogger,
): MaybeCondition {
  if (!(UI_FILTER_OPERATORS as readonly string[]).includes(operator)) {
    logger.warn(`Unsupported filter operator for ${entity}`, { operator, field });
    return undefined;
  }
  const build = (fitting: unknown) =>
    buildExpressionCondition(expression, { field, operator, value: fitting });
  switch (operator) {
    case "contains":
    case "startsWith":
    case "endsWith":
      return build(String(value));
    case "between":
      if (Array.isArray(value) && value.length >= 2) return build(value.slice(0, 2).map(toStored));
      logger.warn("between operator requires a two-element array", { field });
      return undefined;
    case "in":
    case "nin": {
      const values = [value].flat();
      return values.length === 0 && operator === "in" ? sql`1 = 0` : build(values.map(toStored));
    }
    default:
      return build(toStored(value));
  }
}
