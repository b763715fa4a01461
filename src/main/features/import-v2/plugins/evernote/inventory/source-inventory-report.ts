import { z } from "zod";

export const SOURCE_INVENTORY_SCHEMA_VERSION = 1 as const;

const Count = z.int().nonnegative();

const CategoryCountSchema = z.object({
  categoryId: z.string(),
  label: z.string(),
  nativeFeature: z.string(),
  count: Count,
  unit: z.string(),
  /** "low" when something of the source was not looked at: there is at least so much. */
  confidence: z.enum(["high", "low"]),
  provenance: z.literal("raw_source_scan"),
  evidencePath: z.string(),
});

/**
 * What an import would bring, as far as that shows without one. The `SourceInventory` of `services/fidelity` is another:
 * with it, an import is graded afterwards.
 */
export const SourceInventoryReportSchema = z.object({
  schemaVersion: z.literal(SOURCE_INVENTORY_SCHEMA_VERSION),
  generatedAt: z.iso.datetime(),
  datasourceName: z.string(),
  pluginId: z.string(),
  scanMode: z.literal("pre_import"),
  status: z.enum(["complete", "partial", "unavailable", "failed"]),
  elapsedMs: z.number().nonnegative(),
  /** For the person who chose the source. */
  summary: z.string(),
  source: z.object({
    inputType: z.string(),
    label: z.string(),
    labelKind: z.enum(["datasource", "input_kind"]),
    identity: z.object({ fileCount: Count, sizeBytes: Count }).optional(),
  }),
  counts: z.array(CategoryCountSchema),
  warnings: z.array(
    z.object({ code: z.string(), severity: z.enum(["info", "warning", "error"]), message: z.string() }),
  ),
  limits: z.object({
    maxBytesRead: Count,
    truncated: z.boolean(),
    limitReason: z.literal("byte_limit").optional(),
  }),
  privacy: z.object({
    includesSourcePaths: z.literal(false),
    includesTitles: z.literal(false),
    includesContentPreviews: z.literal(false),
    redactedFields: z.array(z.string()),
  }),
});

export type SourceInventoryReport = z.infer<typeof SourceInventoryReportSchema>;
