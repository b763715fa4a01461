/*
 * Declares the channels on which exports talk to windows and to other subsystems. The callback
 * given to buildChannelConfig first registers the events for windows, then those between
 * subsystems, and then chains on the channels that answer requests. Answers are described by real
 * schemas, mostly shared ones. Requests that have a schema use z.custom without a check, which
 * gives the type to TypeScript but lets any value through at run time.
 */
import { z } from "zod";
import {
  ExportEventType,
  ExportIpcChannel,
  ExportOperationEventType,
} from "../../../../shared/channels/export.ts";
import {
  chosenFolderSchema,
  type ExportStartRequest,
  exportAcknowledgmentSchema,
  exportFormatSchema,
  exportOutcomeSchema,
  exportStatusSchema,
  type MeasureFilesRequest,
  measuredFilesSchema,
  type OfExport,
  reconstructionProbeSchema,
} from "../../../../shared/exports/export-requests.ts";
import {
  type CreateExportScheduleRequest,
  createdExportScheduleSchema,
  exportScheduleListSchema,
  updatedExportScheduleSchema,
} from "../../../../shared/exports/export-schedules.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type {
  ChannelPriority,
  EventChannelConfig,
} from "../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";

/**
 * MERGE collects whatever ExportEventType holds beyond the five names taken out here. An event
 * added to that object therefore lands in MERGE without an error, and windows get no channel for
 * it until WINDOW_EVENTS lists it too.
 */
const { STARTED, PROGRESS, COMPLETED, FAILED, CANCELLED, ...MERGE } = ExportEventType;
/**
 * These have names of their own because they carry another payload than the window events: one
 * that is described by a schema below.
 */
const { OPERATION_COMPLETED, OPERATION_FAILED } = ExportOperationEventType;

/**
 * Progress and the two ways of finishing, completed and failed, have high priority; starts and
 * cancellations have medium. The order within each tuple matters, as the loop below takes it apart
 * by position.
 */
const WINDOW_EVENTS: readonly (readonly [event: string, priority: ChannelPriority, description: string])[] = [
  [STARTED, "medium", "Export operation started"],
  [PROGRESS, "high", "Export progress update"],
  [COMPLETED, "high", "Export operation completed successfully"],
  [FAILED, "high", "Export operation failed"],
  [CANCELLED, "medium", "Export operation cancelled"],
  [MERGE.MERGE_STARTED, "medium", "Merge operation started"],
  [MERGE.MERGE_PROGRESS, "high", "Merge progress update"],
  [MERGE.MERGE_COMPLETED, "high", "Merge operation completed successfully"],
  [MERGE.MERGE_FAILED, "high", "Merge operation failed"],
  [MERGE.MERGE_CANCELLED, "medium", "Merge operation cancelled"],
];

/**
 * The fields that both operation events share. They are spread into both schemas, so a field that
 * is added here is at once required of completed and failed exports alike, unless it is optional.
 * In correlation, triggeredBy has to be there each time, while scheduleTaskId may be missing.
 */
const ofOperation = {
  exportId: z.string(),
  datastoreId: z.string(),
  datastoreName: z.string(),
  durationMs: z.number(),
  timestamp: z.number(),
  correlation: z.object({ scheduleTaskId: z.string().optional(), triggeredBy: z.string() }),
};

/**
 * Keyed by the name of the event, since Object.entries below passes each key on as the channel.
 * Unlike the window events, these set no rendererChannel but describe their payload. A completed
 * export tells its format, path and statistics; a failed one tells its stage and whether the error
 * is recoverable.
 */
const OPERATION_EVENTS: Readonly<Record<string, EventChannelConfig>> = {
  [OPERATION_COMPLETED]: {
    priority: "medium",
    description: "Export operation completed successfully (inter-subsystem)",
    schema: z.object({
      ...ofOperation,
      targetFormat: z.string(),
      outputPath: z.string(),
      statistics: z.object({
        totalBlocks: z.number(),
        filesCreated: z.number(),
        totalBytes: z.number(),
        qualityScore: z.number(),
      }),
    }),
  },
  [OPERATION_FAILED]: {
    priority: "medium",
    description: "Export operation failed (inter-subsystem)",
    schema: z.object({
      ...ofOperation,
      error: z.object({ code: z.string(), message: z.string(), recoverable: z.boolean() }),
      stage: z.string(),
    }),
  },
};

/** Requests are checked where they are answered. */
export const exportChannelConfig = buildChannelConfig((channels) => {
  // The same string is used for the event and for rendererChannel, so a window listens under the
  // very name that the main process emits.
  for (const [event, priority, description] of WINDOW_EVENTS) {
    channels.withEventChannel(event, { rendererChannel: event, priority, description });
  }
  // The loops drop what withEventChannel returns, so they count on the builder being changed in
  // place.
  for (const [event, config] of Object.entries(OPERATION_EVENTS)) channels.withEventChannel(event, config);
  // The callback has to return the end of this chain. Direct channels name the schema of their
  // answer; async ones name the schema of an acknowledgment and, in asyncEvents, the events that
  // follow it. Those events are among the ones registered above, so a renamed event has to be
  // changed in both places. GET_STATUS may answer null, so callers have to expect an export
  // without a status.
  return channels
    .withDirectResponseChannel(ExportIpcChannel.GET_FORMATS, {
      description: "Get list of supported export formats",
      responseSchema: z.object({ formats: z.array(exportFormatSchema).readonly() }),
    })
    .withDirectResponseChannel(ExportIpcChannel.GET_STATUS, {
      description: "Get status of an export operation",
      responseSchema: exportStatusSchema.nullable(),
      requestSchema: z.custom<OfExport>(),
    })
    .withDirectResponseChannel(ExportIpcChannel.SELECT_OUTPUT_DIRECTORY, {
      description: "Open system dialog to select output directory",
      responseSchema: chosenFolderSchema,
      requestSchema: z.custom<{ title?: string; defaultPath?: string } | undefined>(),
    })
    .withDirectResponseChannel(ExportIpcChannel.CAN_RECONSTRUCT, {
      description: "Probe whether a datastore is eligible for source-native reconstruction",
      responseSchema: reconstructionProbeSchema,
      requestSchema: z.custom<Pick<ExportStartRequest, "datastoreId">>(),
    })
    .withAsyncResponseChannel(ExportIpcChannel.START_EXPORT, {
      acknowledgmentSchema: exportAcknowledgmentSchema,
      description: "Start a new export operation",
      asyncEvents: [STARTED, PROGRESS, COMPLETED, FAILED],
      requestSchema: z.custom<ExportStartRequest>(),
    })
    .withDirectResponseChannel(ExportIpcChannel.CANCEL_EXPORT, {
      description: "Cancel an active export operation",
      responseSchema: exportOutcomeSchema,
      requestSchema: z.custom<OfExport>(),
    })
    .withAsyncResponseChannel(ExportIpcChannel.START_MERGE, {
      description: "Start a standalone merge operation",
      asyncEvents: [MERGE.MERGE_STARTED, MERGE.MERGE_PROGRESS, MERGE.MERGE_COMPLETED, MERGE.MERGE_FAILED],
      acknowledgmentSchema: z.object({
        accepted: z.literal(false),
        mergeId: z.string(),
        message: z.string(),
      }),
    })
    .withDirectResponseChannel(ExportIpcChannel.CANCEL_MERGE, {
      description: "Cancel an active merge operation",
      responseSchema: exportOutcomeSchema,
    })
    .withAsyncResponseChannel(ExportIpcChannel.START_EXPORT_WITH_MERGE, {
      acknowledgmentSchema: exportAcknowledgmentSchema,
      description: "Start export with optional post-export merge",
      asyncEvents: [STARTED, PROGRESS, MERGE.MERGE_STARTED, MERGE.MERGE_PROGRESS, COMPLETED, FAILED],
    })
    .withDirectResponseChannel(ExportIpcChannel.CREATE_EXPORT_SCHEDULE, {
      description: "Create a new export schedule",
      responseSchema: createdExportScheduleSchema,
      requestSchema: z.custom<CreateExportScheduleRequest>(),
    })
    .withDirectResponseChannel(ExportIpcChannel.UPDATE_EXPORT_SCHEDULE, {
      description: "Update an existing export schedule",
      responseSchema: updatedExportScheduleSchema,
    })
    .withDirectResponseChannel(ExportIpcChannel.LIST_EXPORT_SCHEDULES, {
      description: "List all export schedules",
      responseSchema: exportScheduleListSchema,
    })
    .withDirectResponseChannel(ExportIpcChannel.DELETE_EXPORT_SCHEDULE, {
      description: "Delete an export schedule",
      responseSchema: exportOutcomeSchema,
    })
    .withDirectResponseChannel(ExportIpcChannel.TRIGGER_EXPORT_NOW, {
      description: "Trigger an export schedule immediately",
      responseSchema: exportOutcomeSchema,
    })
    .withDirectResponseChannel(ExportIpcChannel.MEASURE_FILES, {
      description: "Measure the files outside of the vault that an export copies",
      responseSchema: measuredFilesSchema,
      requestSchema: z.custom<MeasureFilesRequest>(),
    });
});
