import { z } from "zod";
import { DimensionMapSchema } from "./dimension-result.ts";

/** In bytes, except the last three. */
export const ByteFootprintSchema = z.object({
  sourceSize: z.number(),
  normalizedSize: z.number(),
  blockContentBytes: z.number(),
  blockMetadataBytes: z.number(),
  decodedBinaryBytes: z.number(),
  /** How much the vault needs more than the source, in percent. */
  changePct: z.number(),
  metadataToContentRatio: z.number(),
  metadataByField: z.record(z.string(), z.number()),
});
export type ByteFootprint = z.infer<typeof ByteFootprintSchema>;

/** What was found over all files of an import. */
export const FidelityAggregateSchema = z.object({
  totalFiles: z.number(),
  totalRecords: z.number(),
  totalBlocks: z.number(),
  dimensions: DimensionMapSchema,
  footprint: ByteFootprintSchema,
  overallPassed: z.boolean(),
});
export type FidelityAggregate = z.infer<typeof FidelityAggregateSchema>;
