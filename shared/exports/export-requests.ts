import { z } from "zod";
import { exportOptionsSchema } from "./export-options.ts";
import { exportSelectionSchema } from "./export-selection.ts";
import { exportSelectorSchema } from "./export-selector.ts";

/** What to export, and where to. */
export const exportStartRequestSchema = z.object({
  datastoreId: z.string().min(1).describe("The datastore's guid, or its number"),
  datastoreName: z.string().min(1),
  targetFormat: z.string().min(1).describe('"markdown", "csv", "html", "enex", "roam-json" or "source"'),
  outputPath: z.string().min(1).describe("The folder in which the export gets a folder of its own"),
  outputPathGrantId: z.string().optional(),
  options: exportOptionsSchema.optional(),
  selection: exportSelectionSchema.optional(),
});
export type ExportStartRequest = z.input<typeof exportStartRequestSchema>;

export const exportAcknowledgmentSchema = z.object({
  accepted: z.boolean(),
  exportId: z.string(),
  message: z.string(),
  /** How it has ended, for those who are told. */
  success: z.boolean().optional(),
  /** Why a datastore can't be given back as its source. */
  unavailable: z.object({ reason: z.string(), detail: z.record(z.string(), z.unknown()) }).optional(),
});
export type ExportAcknowledgment = z.infer<typeof exportAcknowledgmentSchema>;

export const exportStatusSchema = z.object({
  exportId: z.string(),
  status: z.enum(["pending", "running", "completed", "failed", "cancelled"]),
  stage: z.string(),
  progress: z.number(),
  startedAt: z.number(),
  completedAt: z.number().optional(),
});
export type ExportStatus = z.infer<typeof exportStatusSchema>;

export const exportFormatSchema = z.object({
  id: z.string(),
  name: z.string(),
  description: z.string(),
  fileExtension: z.string(),
  supportsMetadata: z.boolean(),
  supportsHierarchy: z.boolean(),
});

export const chosenFolderSchema = z.object({
  path: z.string().nullable(),
  cancelled: z.boolean(),
  outputPathGrantId: z.string().optional(),
  /** The name of the source of which an update would take in what is exported there. */
  takenInBy: z.string().optional(),
});
export type ChosenFolder = z.infer<typeof chosenFolderSchema>;

export const reconstructionProbeSchema = z.object({
  eligible: z.boolean(),
  reason: z.string().optional(),
  detail: z.string().optional(),
  datasource: z.string().optional(),
  /** For people: of which files no copy is left, although the others can be given back. */
  lacks: z.array(z.string()).readonly().optional(),
});
export type ReconstructionProbe = z.infer<typeof reconstructionProbeSchema>;

/** Of a whole datastore, of some blocks with all that lies in them, or of what was picked from several datastores. */
export const measureFilesSchema = z.union([
  exportStartRequestSchema
    .pick({ datastoreId: true })
    .extend({ blockIds: z.array(z.int()).readonly().optional() }),
  z.object({ selectors: z.array(exportSelectorSchema) }),
]);
export type MeasureFilesRequest = z.infer<typeof measureFilesSchema>;

export const measuredFilesSchema = z.object({ bytes: z.number() });
export type MeasuredFiles = z.infer<typeof measuredFilesSchema>;

export const ofExportSchema = z.object({ exportId: z.string() });
export type OfExport = z.infer<typeof ofExportSchema>;

export const exportOutcomeSchema = z.object({ success: z.boolean(), message: z.string() });
export type ExportOutcome = z.infer<typeof exportOutcomeSchema>;
