import { z } from "zod";
import { EvaluationReportSchema } from "../../../../../shared/imports/evaluation-report.ts";
import { OfDatastoreGuidSchema } from "./inspection-records.ts";

const Bytes = z.int().min(0);
const FileSchema = z.object({ exists: z.boolean(), size: Bytes });
const FolderSchema = z.object({ exists: z.boolean(), fileCount: z.int().min(0), totalSize: Bytes });
const ChildSchema = z.object({ name: z.string(), isDirectory: z.boolean(), size: Bytes });
const ContentSchema = z.record(z.string(), z.unknown()).nullable();

export const GetEventPackageManifestRequestSchema = OfDatastoreGuidSchema.extend({
  eventSequence: z.int().min(1),
});
export type GetEventPackageManifestRequest = z.infer<typeof GetEventPackageManifestRequestSchema>;

/** What the folder of one event of a datastore holds. */
export const GetEventPackageManifestResponseSchema = z.object({
  /** Below the vault's data folder. */
  basePath: z.string(),
  metadata: FileSchema.extend({ content: ContentSchema }),
  blocksCsv: FileSchema.extend({ name: z.literal("blocks.csv") }),
  diffCsv: FileSchema.extend({ name: z.literal("blocks_diff.csv") }),
  resources: FolderSchema.extend({ preview: z.array(ChildSchema).optional() }),
  data: FolderSchema.extend({
    children: z.array(ChildSchema).optional(),
    sourceManifest: ContentSchema.optional(),
  }),
});
export type EventPackageManifest = z.infer<typeof GetEventPackageManifestResponseSchema>;

export const GetEvaluationReportRequestSchema = OfDatastoreGuidSchema.extend({
  /** Without it, that of the newest event. */
  eventSequence: z.int().nullish(),
});
export type GetEvaluationReportRequest = z.infer<typeof GetEvaluationReportRequestSchema>;
export const GetEvaluationReportResponseSchema = z.object({ report: EvaluationReportSchema.nullable() });

export const ResolveResourceRequestSchema = OfDatastoreGuidSchema.extend({
  /** "<sha256>.<extension>" */
  filename: z.string(),
});
export type ResolveResourceRequest = z.infer<typeof ResolveResourceRequestSchema>;
export const ResolveResourceResponseSchema = z.discriminatedUnion("found", [
  z.object({ found: z.literal(true), absolutePath: z.string(), mimeType: z.string() }),
  z.object({ found: z.literal(false) }),
]);
export type ResolveResourceResponse = z.infer<typeof ResolveResourceResponseSchema>;
