import { z } from "zod";
import { EvaluationReportSchema } from "../../../../../shared/imports/evaluation-report.ts";
import { SourceManifestContentSchema } from "../../../features/import-v2/packages/source-manifest.ts";
import { OfDatastoreGuidSchema } from "./inspection-records.ts";

const Count = z.int().min(0);
const FileSchema = z.object({ exists: z.boolean(), size: Count });
const FolderSchema = z.object({ exists: z.boolean(), fileCount: Count, totalSize: Count });
const DirectoryChildSchema = z.object({ name: z.string(), isDirectory: z.boolean(), size: Count });

/** What `metadata.json` of an event tells. Upkeep adds members of its own. */
export const EventMetadataContentSchema = z.looseObject({
  schemaVersion: z.string(),
  importId: z.string(),
  sequence: z.int().min(1),
  datastoreGuid: z.string(),
  datasourceName: z.string(),
  startedAt: z.string(),
  importType: z.string(),
  status: z.enum(["pending", "complete", "failed"]),
});

export const GetEventPackageManifestRequestSchema = OfDatastoreGuidSchema.extend({
  eventSequence: z.int().min(1),
});
export type GetEventPackageManifestRequest = z.infer<typeof GetEventPackageManifestRequestSchema>;

/** What the folder of one event of a datastore holds. */
export const GetEventPackageManifestResponseSchema = z.object({
  /** Below the vault's data folder. */
  basePath: z.string(),
  metadata: FileSchema.extend({ content: EventMetadataContentSchema.nullable() }),
  blocksCsv: FileSchema.extend({ name: z.literal("blocks.csv") }),
  diffCsv: FileSchema.extend({ name: z.literal("blocks_diff.csv") }),
  resources: FolderSchema.extend({ preview: z.array(DirectoryChildSchema).optional() }),
  data: FolderSchema.extend({
    /** Folders first. */
    children: z.array(DirectoryChildSchema).optional(),
    sourceManifest: SourceManifestContentSchema.nullish(),
  }),
});
export type EventPackageManifest = z.infer<typeof GetEventPackageManifestResponseSchema>;

export const GetEvaluationReportRequestSchema = OfDatastoreGuidSchema.extend({
  /** Without it, that of the newest import that was not taken back. */
  eventSequence: z.int().nullish(),
  /** Leaves out the importer's lists, which hold a number for each message or the like. */
  isBrief: z.boolean().optional(),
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
