import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { beginningToRead } from "../../../../libs/beginning-of.ts";
import { NOTHING_READS_ON, tellPart } from "../../../vault-query/reading/tell-part.ts";
import { withPlace } from "../../../vault-query/reading/with-place.ts";
import { titleOf } from "../../../vault-query/shorten-content.ts";
import { QueryResultSchema, type Row } from "./execute-sql-step.ts";
import { ConfidenceSchema } from "./generate-sql-step.ts";
import { defineStep } from "./knowledge-step.ts";

const EXCERPT_LENGTH = 300;
const CONTENT_LENGTH = 500;
const NO_RESULTS =
  "No results found for your query. Try broadening your search terms or adjusting the scope filters.";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.workflow.format-results");

export const WorkflowCitationSchema = z.object({
  /** "S1", "S2" and so on, in the order of the rows. */
  sourceHandle: z.string(),
  blockId: z.string(),
  sourceUid: z.string(),
  title: z.string(),
  excerpt: z.string(),
  datastoreName: z.string(),
});
export type WorkflowCitation = z.output<typeof WorkflowCitationSchema>;

export const FormattedResultsSchema = z.object({
  userQuery: z.string(),
  formattedContext: z.string(),
  citations: z.array(WorkflowCitationSchema),
  summary: z.object({ totalCount: z.number(), returnedCount: z.number(), hasMore: z.boolean() }),
  executedQuery: z.string(),
  executionTimeMs: z.number(),
  success: z.boolean(),
  error: z.string().optional(),
  ...ConfidenceSchema.shape,
});

export const formatResultsStep = defineStep({
  id: "format-results",
  description: "Number the rows as sources and write them down for a model",
  inputSchema: QueryResultSchema,
  outputSchema: FormattedResultsSchema,
  async execute({ rows, totalCount, goesOn, ...result }) {
    if (!result.success || rows.length === 0) {
      const formattedContext = result.success
        ? NO_RESULTS
        : `Error executing query: ${result.error || "Unknown error"}`;
      const summary = { totalCount: 0, returnedCount: 0, hasMore: false };
      return { ...result, formattedContext, citations: [], summary };
    }
    const citations = rows.map(toCitation);
    const described = rows.map((row, index) => describeRow(row, citations[index]!));
    const formattedContext = tellPart(described, { goesOn, readsOn: NOTHING_READS_ON }).join("\n\n---\n\n");
    const summary = { totalCount, returnedCount: rows.length, hasMore: totalCount > rows.length };
    logger.info("Formatted results", {
      citationCount: citations.length,
      contextLength: formattedContext.length,
      hasMore: summary.hasMore,
      confidence: result.confidence,
    });
    return { ...result, formattedContext, citations, summary };
  },
});

function toCitation(row: Row, index: number): WorkflowCitation {
  return {
    sourceHandle: `S${index + 1}`,
    blockId: textOf(row, "_id", "block_id"),
    sourceUid: textOf(row, "sourceUid", "source_uid"),
    title: textOf(row, "title") || titleOf(textOf(row, "content")),
    excerpt: beginningToRead(textOf(row, "content"), EXCERPT_LENGTH),
    datastoreName: textOf(row, "datastore_name", "datastoreName"),
  };
}

function describeRow(row: Row, { sourceHandle, title, datastoreName }: WorkflowCitation): string {
  const heading = [textOf(row, "speaker"), textOf(row, "date")].filter(Boolean).join(", ");
  const [notes, appointment, folder] = ["notes", "appointment", "folder"].map((name) => textOf(row, name));
  // Whoever answers the question has no tools.
  const text = tellPart(textOf(row, "content"), { most: CONTENT_LENGTH, readsOn: NOTHING_READS_ON });
  const content = withPlace(text, { notes, appointment, folder });
  const told = heading ? `${heading}: ${content}` : content;
  return `[${sourceHandle}] ${title}\nContent: ${told}\nSource: ${datastoreName || "Unknown"}`;
}

/** Of the first of these columns that the row has. */
function textOf(row: Row, ...columns: readonly string[]): string {
  const column = columns.find((name) => row[name] !== undefined && row[name] !== null);
  return column === undefined ? "" : String(row[column]);
}
