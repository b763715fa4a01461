import { sql } from "kysely";
import type { UiFilter } from "../../../../../shared/data-grid/ui-records.ts";
import { buildExpressionCondition, type MaybeCondition } from "./ui-filters.ts";

export const NOTEBOOK_FIELD = "notebook";

const NOTEBOOK = sql<string | null>`iif(json_valid(block.metadata),
  json_extract(block.metadata, '$.entity.properties.notebook'), NULL)`;

/** By the notebook that a note lies in. */
export function buildNotebookCondition(filter: UiFilter): MaybeCondition {
  const condition = buildExpressionCondition(NOTEBOOK, filter);
  // Only entries have one, and these have an index.
  return condition && filter.operator !== "isNull" ? sql`block.is_entry = 1 AND ${condition}` : condition;
}
