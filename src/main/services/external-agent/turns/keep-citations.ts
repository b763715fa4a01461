/*
 * Reduces a tool's private metadata to its citation map, projection version and warnings, each
 * checked on its own so that a malformed one is dropped without losing the others.
 */
import { z } from "zod";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { CitationSourceSchema } from "../../vault-query/citations/citation-map.ts";

const WarningsSchema = z.array(z.object({ code: z.string(), message: z.string() }));

const CitationsSchema = z.object({
  citationMap: z.record(z.string(), CitationSourceSchema).optional().catch(undefined),
  projectionVersion: z.string().optional().catch(undefined),
  warnings: WarningsSchema.optional().catch(undefined),
});

/** Of what a tool tells the application alone, the sources that it has shown. */
export function keepCitations(privateMeta: unknown): Readonly<PlainRecord> | undefined {
  // Input that is no object fails the parse and leaves data unset, which ends in undefined.
  const { data = {} } = CitationsSchema.safeParse(privateMeta);
  const kept = Object.entries(data).filter(([, value]) => value !== undefined);
  return kept.length > 0 ? Object.fromEntries(kept) : undefined;
}
