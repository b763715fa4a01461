import { z } from "zod";
import { timeOrNull } from "../../../data-grid/queries/time-condition.ts";
import { DEFAULT_SQL_VALIDATION_OPTIONS } from "../generated-sql/validate-sql.ts";
import { type WhereClausePart, WhereClausePartSchema } from "../generated-sql/where-clause-part.ts";

const DEFAULT_RESULT_LIMIT = 25;

const IdSchema = z.union([z.string(), z.number()]);
const IdListSchema = z.array(IdSchema).readonly().optional();
const TextListSchema = z.array(z.string()).readonly().optional();

/** Block times in milliseconds, both bounds included. */
export const TimeRangeSchema = z.object({
  start: z.number().optional().describe("Unix timestamp - start of time range (inclusive)"),
  end: z.number().optional().describe("Unix timestamp - end of time range (inclusive)"),
  field: z
    .enum(["ctime", "mtime"])
    .optional()
    .describe("Time field to filter on: ctime (creation) or mtime (modification)"),
});

/** What a caller can ask for. None of it is SQL. */
export const RequestedScopeSchema = z.object({
  projectId: IdSchema.optional(),
  datastoreIds: IdListSchema,
  datasourceIds: IdListSchema,
  tagIds: IdListSchema,
  timeRange: TimeRangeSchema.optional(),
  structureTypes: TextListSchema,
  blockSourceUids: TextListSchema,
  searchIds: IdListSchema,
});

export const QueryScopeSchema = RequestedScopeSchema.extend({
  /** What the project covers. Only the application writes it. */
  projectScopeWhereClause: WhereClausePartSchema.extend({ blockCount: z.number().optional() }).optional(),
});
export type QueryScope = z.output<typeof QueryScopeSchema>;

/** What else a caller can say of its question. It takes nothing from the scope. */
export const QuestionOptionsSchema = z.object({
  keywords: z.array(z.string()).optional(),
  resultLimit: z.int().min(1).max(DEFAULT_SQL_VALIDATION_OPTIONS.maxLimit).default(DEFAULT_RESULT_LIMIT),
  filters: z
    .object({
      datastoreIds: IdListSchema.describe("Filter blocks by specific datastore IDs"),
      datasourceIds: IdListSchema.describe("Filter blocks by specific datasource IDs"),
      timeRange: TimeRangeSchema.optional().describe("Filter blocks by time range"),
    })
    .optional(),
});

export interface ScopeCondition extends WhereClausePart {
  readonly description: string;
}

// The earliest and the latest date there is.
const MAX_TIME_MS = 8.64e15;

const LISTS_BEFORE_TIME = [
  ["datastoreIds", "block.datastore", "datastore(s)"],
  ["datasourceIds", "datastore.datasource", "datasource(s)"],
  ["tagIds", "tag_item_block.tag_id", "tag(s)"],
] as const;
const LISTS_AFTER_TIME = [
  ["structureTypes", "block.structure_type", "structure type(s)"],
  ["blockSourceUids", "block.source_uid", "block(s) by source UID"],
] as const;

/** The conditions that a block has to meet, each with what it says to people. */
export function toConditions(scope: QueryScope): ScopeCondition[] {
  const { projectScopeWhereClause: project, timeRange } = scope;
  const listed = (lists: typeof LISTS_BEFORE_TIME | typeof LISTS_AFTER_TIME) =>
    lists.flatMap(([member, column, noun]) => {
      const params = scope[member] ?? [];
      const clause = `${column} IN (${params.map(() => "?").join(", ")})`;
      return params.length > 0 ? [{ clause, params, description: `${params.length} ${noun}` }] : [];
    });
  return [
    ...(project
      ? [
          {
            clause: project.clause,
            params: project.params,
            description:
              project.blockCount === undefined
                ? "project scope"
                : `project scope (${project.blockCount} blocks)`,
          },
        ]
      : []),
    ...listed(LISTS_BEFORE_TIME),
    ...(timeRange ? [toTimeCondition(timeRange)] : []),
    ...listed(LISTS_AFTER_TIME),
  ];
}

function toTimeCondition({
  field = "ctime",
  start = -MAX_TIME_MS,
  end = MAX_TIME_MS,
}: z.output<typeof TimeRangeSchema>): ScopeCondition {
  const [from, to] = [start, end].map((time) => new Date(time).toLocaleDateString());
  return {
    clause: `block.${field} BETWEEN ? AND ? AND ${timeOrNull(field)} IS NOT NULL`,
    params: [start, end],
    description: `${field} from ${from} to ${to}`,
  };
}
