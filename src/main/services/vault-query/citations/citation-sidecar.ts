import { z } from "zod";
import { type CitationMap, CitationSourceSchema } from "./citation-map.ts";
import { type CitationValidation, CitationValidationSchema } from "./validate-citations.ts";

const CITATION_SIDECAR_VERSION = 1;

/** What the window never gets to see of a source. */
export const KNOWN_PRIVATE_LEAVES = { excerptHash: true } as const;

const WarningSchema = z.object({ code: z.string(), message: z.string() });

/** What is kept with an answer of the assistant, and shown beside it. */
export const CitationSidecarSchema = z.object({
  version: z.literal(CITATION_SIDECAR_VERSION),
  /** The form in which the model has read the sources. */
  projectionVersion: z.string().optional(),
  citationMap: z.record(z.string(), CitationSourceSchema.omit(KNOWN_PRIVATE_LEAVES)),
  validation: CitationValidationSchema,
  warnings: z.array(WarningSchema).optional(),
  /** How often the answer names blocks that are none of its sources. */
  unvalidatedMentionCount: z.int().nonnegative().optional(),
});
export type CitationSidecar = z.output<typeof CitationSidecarSchema>;

export interface CitationSidecarInput {
  readonly projectionVersion?: string | undefined;
  readonly citationMap?: CitationMap | undefined;
  readonly validation: CitationValidation;
  readonly warnings?: readonly z.output<typeof WarningSchema>[] | undefined;
  readonly unvalidatedMentionCount?: number | undefined;
}

/** Only what a schema names gets through. Fails when something is broken. */
export function projectCitationSidecarPublic({
  citationMap = {},
  ...details
}: CitationSidecarInput): CitationSidecar {
  return CitationSidecarSchema.parse({ version: CITATION_SIDECAR_VERSION, citationMap, ...details });
}
