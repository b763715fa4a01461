import { z } from "zod";
import { QueryEventDtoSchema } from "../../event-store/event-records.ts";

/** Two runs by their ids. */
export const DiffRunsRequestSchema = z.object({
  runA: z.string().min(1),
  runB: z.string().min(1),
  /** Whether to give what the events hold. */
  includePayloads: z.boolean().optional(),
});
export type DiffRunsRequest = z.infer<typeof DiffRunsRequestSchema>;

/** Differences are those of the first run from the second. */
export const RunDiffResultSchema = z.object({
  onlyInA: z.array(QueryEventDtoSchema),
  onlyInB: z.array(QueryEventDtoSchema),
  commonByType: z.record(z.string(), z.int()),
  /** In US dollars. */
  costDelta: z.number().nullable(),
  durationDeltaMs: z.number().nullable(),
  trajectoryDivergenceStep: z.int().nullable(),
  /** Of both. Otherwise nobody can tell which tools they used. */
  areStepsKnown: z.boolean(),
});
export type RunDiffResult = z.infer<typeof RunDiffResultSchema>;
