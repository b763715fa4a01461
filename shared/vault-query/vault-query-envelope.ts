import { z } from "zod";

/** What somebody sees beside a found text. */
export const PlacedHitSchema = z.object({
  documentId: z.int().describe("The document that it belongs to, for vault.getDocument"),
  title: z.string().describe("The title of the document"),
  speaker: z
    .string()
    .optional()
    .describe("Whose words they are, in a conversation or a mail, and who passed them on or quotes them"),
  date: z.string().optional().describe("When it was written, or when an appointment begins"),
  notes: z.string().optional().describe("What a message answers, and how others reacted to it"),
  folder: z.string().optional().describe("The folder or the labels of a mail, in its mail program"),
  appointment: z.string().optional().describe("When and where an appointment takes place"),
});
export type PlacedHit = z.infer<typeof PlacedHitSchema>;

/** A found block, as every action on a vault tells of it. Each adds its own fields. */
export const ResearchHitSchema = z.object({
  ...PlacedHitSchema.partial().shape,
  id: z.int(),
  sourceUid: z.string().describe("The block's id in its source"),
  uri: z.string(),
  datastoreId: z.int(),
  datastoreName: z.string(),
  datasourceName: z.string().optional(),
  ctime: z.string().describe("When it was created, as ISO 8601 text in UTC"),
  mtime: z.string().describe("When it was last edited, as ISO 8601 text in UTC"),
  edited: z.string().optional().describe("When it was last changed, if the question was about changes"),
  excerpt: z.string(),
});
export type ResearchHit = z.infer<typeof ResearchHitSchema>;

export const QueryTimeRangeSchema = z.object({ start: z.string(), end: z.string() });
export type QueryTimeRange = z.infer<typeof QueryTimeRangeSchema>;

export const QueryScopeSchema = z.object({
  applied_filters: z.record(z.string(), z.unknown()),
  datastores_searched: z.array(z.int()),
  excluded: z.array(z.string()).describe("What was asked for and left out, and why"),
  time_range: QueryTimeRangeSchema.optional(),
});
export type QueryScope = z.infer<typeof QueryScopeSchema>;

/** The answer of every action that reads blocks of a vault. */
export interface VaultQueryEnvelope<Hit = ResearchHit, Summary = unknown> {
  readonly hits: readonly Hit[];
  /** "structural" for reads by id, "filter-match", "lexical-match", or what the caller of a citation says. */
  readonly derivation_method: string;
  readonly scope: QueryScope;
  /** What kept the answer from being complete, and every failure. */
  readonly limitations: readonly string[];
  readonly summary?: Summary;
}

/** Without a schema for the summary, the answer has none. */
export function envelopeSchema<Hit extends z.ZodType, Summary extends z.ZodType = z.ZodOptional<z.ZodNever>>(
  hit: Hit,
  summary?: Summary,
) {
  return z.object({
    hits: z.array(hit),
    derivation_method: z.string(),
    scope: QueryScopeSchema,
    limitations: z.array(z.string()),
    summary: (summary ?? z.never().optional()) as Summary,
  });
}

/** For readers that don't know which action answered. */
export const VaultQueryEnvelopeSchema = z.object({
  hits: z.array(z.looseObject(ResearchHitSchema.shape)),
  derivation_method: z.string(),
  scope: QueryScopeSchema,
  limitations: z.array(z.string()),
  summary: z.looseObject({}).optional(),
});
