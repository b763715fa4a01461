import { UI_FILTER_OPERATORS, type UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { STORAGE_TO_UI_FIELD_MAP, toBlockColumn } from "./block-entity.ts";
import { WORDS_FIELD } from "./found-entries.ts";
import { isTextOperator } from "./ui-filters.ts";

const NAVIGATION_FIELD = "navTreeOnly";
const SCOPE_FIELD = "datastoreId";

export interface TreeFilters {
  /** Only blocks that people navigate to are in sight. */
  readonly isNavigation: boolean;
  /** What a whole tree fulfils or not. */
  readonly scope: readonly UiFilter[];
  /** What a block must fulfil for its children to be in sight. */
  readonly gate: readonly UiFilter[];
  /** What a block must fulfil by itself to be in sight. */
  readonly visibility: readonly UiFilter[];
  /** What a block in sight must fulfil, or something below it. */
  readonly search: readonly UiFilter[];
  /** What a found entry must fulfil besides: the date of the folder around it says nothing about it. */
  readonly foundEntry: readonly UiFilter[];
}

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

export function classifyTreeFilters(filters: readonly UiFilter[]): TreeFilters {
  const byClass = Object.groupBy(filters.filter(isUsable), classOf);
  const { navigation = [], scope = [], visibility = [], search = [] } = byClass;
  const isOfEntries = navigation.length > 0 && search.length > 0;
  return {
    isNavigation: navigation.length > 0,
    scope,
    gate: [...scope, ...navigation],
    visibility: [...navigation, ...(isOfEntries ? [] : visibility)],
    search,
    foundEntry: isOfEntries ? visibility : [],
  };
}

function classOf({ field, operator, value }: UiFilter): "navigation" | "scope" | "search" | "visibility" {
  if (field === NAVIGATION_FIELD) return "navigation";
  if (field === SCOPE_FIELD) return "scope";
  // To look for anything else would find all blocks of the vault.
  const isText = typeof value === "string" && value !== "";
  return isText && isTextOperator(operator) ? "search" : "visibility";
}

function isUsable({ field, operator }: UiFilter): boolean {
  if (field === NAVIGATION_FIELD || field === WORDS_FIELD) return true;
  if (!Object.hasOwn(STORAGE_TO_UI_FIELD_MAP, toBlockColumn(field))) {
    logger.warn("Cannot apply tree query filter on unmapped field", { field });
    return false;
  }
  if (!(UI_FILTER_OPERATORS as readonly string[]).includes(operator)) {
    logger.warn("Unsupported tree query filter operator", { field, operator });
    return false;
  }
  return true;
}
