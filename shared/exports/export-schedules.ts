/*
 * Defines what is sent and answered when exports are scheduled: creating, updating and listing.
 * The schemas build on one another and on the request that starts an export, so a change to that
 * request reaches schedules as well. An update reuses the fields of creation, and its answer
 * reuses that of creation.
 */
import { z } from "zod";
import { exportStartRequestSchema } from "./export-requests.ts";

/**
 * A schedule doesn't keep the grant for the output folder: Zod drops keys that an object schema
 * doesn't name, so one that is sent along is gone after parsing.
 */
export const scheduledExportConfigSchema = exportStartRequestSchema.omit({ outputPathGrantId: true });
/**
 * The input side of the schema: a sort direction in the selection may be left out here, and
 * parsing fills in "asc".
 */
export type ScheduledExportConfig = z.input<typeof scheduledExportConfigSchema>;

const mergeConfigSchema = z.record(z.string(), z.unknown());

export const createExportScheduleSchema = z.object({
  name: z.string().min(1),
  cronExpression: z.string().min(1),
  timezone: z.string().optional(),
  enabled: z.boolean(),
  exportConfig: scheduledExportConfigSchema,
  mergeConfig: mergeConfigSchema.optional(),
});
export type CreateExportScheduleRequest = z.input<typeof createExportScheduleSchema>;

export const createdExportScheduleSchema = z.object({
  success: z.boolean(),
  /** Empty when there is none. */
  scheduleId: z.string(),
  message: z.string(),
  nextRunAt: z.number().optional(),
});
export type CreatedExportSchedule = z.infer<typeof createdExportScheduleSchema>;

export const ofExportScheduleSchema = z.object({ scheduleId: z.string() });
export type OfExportSchedule = z.infer<typeof ofExportScheduleSchema>;

/**
 * The order matters: partial makes the fields optional, then extend replaces mergeConfig by one
 * that also takes null, which creation refuses. Partial goes one level deep, so an exportConfig
 * that is sent has to be complete.
 */
export const updateExportScheduleSchema = ofExportScheduleSchema.extend({
  updates: createExportScheduleSchema.partial().extend({
    /** Null takes it away. */
    mergeConfig: mergeConfigSchema.nullish(),
  }),
});
export type UpdateExportScheduleRequest = z.input<typeof updateExportScheduleSchema>;

export const updatedExportScheduleSchema = createdExportScheduleSchema.omit({ scheduleId: true });
export type UpdatedExportSchedule = z.infer<typeof updatedExportScheduleSchema>;

/**
 * The timezone is required here, though creation may leave it out, so whoever builds a summary has
 * to supply one.
 */
const exportScheduleSummarySchema = z.object({
  scheduleId: z.string(),
  name: z.string(),
  cronExpression: z.string(),
  timezone: z.string(),
  exportConfig: scheduledExportConfigSchema,
  mergeConfig: mergeConfigSchema.optional(),
  enabled: z.boolean(),
  createdAt: z.number(),
  lastRunAt: z.number().optional(),
  lastRunSuccess: z.boolean().optional(),
  nextRunAt: z.number().optional(),
});
export type ExportScheduleSummary = z.infer<typeof exportScheduleSummarySchema>;

export const exportScheduleListSchema = z.object({ schedules: z.array(exportScheduleSummarySchema) });
export type ExportScheduleList = z.infer<typeof exportScheduleListSchema>;
