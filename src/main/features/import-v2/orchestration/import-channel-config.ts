/*
 * Declares the events that the import subsystem publishes and the requests that it answers. Two
 * tables of events are run through loops that add event channels to a builder, and the request
 * channels are then chained onto that same builder. The tables hold the names under which
 * ImportAnnouncer publishes, so the two have to be changed together. Events have full zod schemas,
 * whereas requests and answers are mostly described by TypeScript types that the window and the
 * handlers can share.
 */
import { z } from "zod";
import {
  ImportRunEventType,
  ImportV2EventType,
  V2TestIpcChannel,
} from "../../../../../shared/channels/import.ts";
import type { DeletionConsent } from "../../../../../shared/imports/deletion-consent.ts";
import type {
  ChromiumBookmarkDiscoveryResponse,
  ImportedChromiumBookmarkProfilesResponse,
  ImportedRoamGraphsResponse,
  RoamGraphDiscoveryResponse,
} from "../../../../../shared/imports/found-sources.ts";
import type {
  ImportAcknowledgment,
  ImportCancellation,
  ImportStatus,
} from "../../../../../shared/imports/import-acknowledgment.ts";
import {
  ImportCancelledSchema,
  ImportCompletedSchema,
  ImportFailedSchema,
  ImportProgressSchema,
  ImportResumedSchema,
  ImportStartedSchema,
  ImportSuspendedSchema,
} from "../../../../../shared/imports/import-events.ts";
import type { ImportInput } from "../../../../../shared/imports/import-input.ts";
import type {
  LocalAiAppHomeDiscovery,
  LocalAiResyncResponse,
  LocalAiSyncStatus,
} from "../../../../../shared/imports/local-ai.ts";
import type {
  ExportCounts,
  ExportOwner,
  Recognition,
  RecognitionRequest,
  SortedExports,
} from "../../../../../shared/imports/recognition.ts";
import type { ReprocessRequest } from "../../../../../shared/imports/reprocess.ts";
import type {
  RetryInterruptedImportResult,
  RetryInterruptedRequest,
} from "../../../../../shared/imports/retry-interrupted.ts";
import type {
  ScheduleCreation,
  ScheduleRequestInputs,
} from "../../../../../shared/imports/schedule-requests.ts";
import { buildChannelConfig } from "../../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { OwnerRequest } from "../accounts/find-source-of-export.ts";
import type { V2PluginInfo } from "../pipeline/v2-plugin-registry.ts";
import type { FilesystemPickerAnswer, FilesystemPickerRequest } from "./filesystem-picker-preflight.ts";

/**
 * The loops take a row apart by position, so the order of the three entries is fixed. A row does
 * not say whether the window sees its event; that follows from the table in which it stands.
 * Several rows may share a schema: ImportStartedSchema, for instance, serves imports, updates and
 * reparses, so a field added to it changes the start event of all three.
 */
type EventRow = readonly [eventName: string, schema: z.ZodType, description: string];

/** What the window follows, under the same names. */
const SHOWN_EVENTS: readonly EventRow[] = [
  [ImportRunEventType.IMPORT_STARTED, ImportStartedSchema, "Import started or queued"],
  [ImportRunEventType.IMPORT_PROGRESS, ImportProgressSchema, "Progress of an import, update or reparse"],
  [ImportRunEventType.IMPORT_COMPLETED, ImportCompletedSchema, "Import completed"],
  [ImportRunEventType.IMPORT_FAILED, ImportFailedSchema, "Import failed"],
  [ImportRunEventType.IMPORT_CANCELLED, ImportCancelledSchema, "Import or update cancelled"],
  [ImportRunEventType.UPDATE_STARTED, ImportStartedSchema, "Update started or queued"],
  [ImportRunEventType.UPDATE_COMPLETED, ImportCompletedSchema, "Update completed"],
  [ImportRunEventType.UPDATE_FAILED, ImportFailedSchema, "Update failed"],
  [ImportRunEventType.REPARSE_STARTED, ImportStartedSchema, "Reparse started or queued"],
  [ImportRunEventType.REPARSE_COMPLETED, ImportCompletedSchema, "Reparse completed"],
  [ImportRunEventType.REPARSE_FAILED, ImportFailedSchema, "Reparse failed"],
  [ImportRunEventType.REPARSE_CANCELLED, ImportCancelledSchema, "Reparse cancelled"],
  [ImportV2EventType.SUSPENDED, ImportSuspendedSchema, "The machine sleeps during an import"],
  [ImportV2EventType.RESUMED, ImportResumedSchema, "An import goes on after the machine has slept"],
];

/**
 * Completions and failures use the same schemas as in the table above because ImportAnnouncer
 * publishes one object under both names. There is no row for a cancellation: other subsystems
 * receive it as a failure whose message is IMPORT_CANCELLED. Reparses have no rows either, since
 * they arrive under the names of an update. The search for interrupted imports reports whole
 * numbers, so a count such as 2.5 does not fit its schema.
 */
const INTERNAL_EVENTS: readonly EventRow[] = [
  [ImportV2EventType.OPERATION_COMPLETED, ImportCompletedSchema, "Import completed, for other subsystems"],
  [ImportV2EventType.OPERATION_FAILED, ImportFailedSchema, "Import failed, for other subsystems"],
  [
    ImportV2EventType.UPDATE_OPERATION_COMPLETED,
    ImportCompletedSchema,
    "Update completed, for other subsystems",
  ],
  [ImportV2EventType.UPDATE_OPERATION_FAILED, ImportFailedSchema, "Update failed, for other subsystems"],
  [
    ImportV2EventType.RECOVERY_SCAN_COMPLETE,
    z.object({ vaultId: z.string(), examined: z.int(), interrupted: z.int(), ignored: z.int() }),
    "Search for interrupted imports completed",
  ],
];

/**
 * Shared by the requests for the status of an import and for its cancellation. Unlike the custom
 * schemas below, it describes the value itself: { importId: "a" } fits, while a missing id or the
 * number 7 does not. An empty string fits as well, so whether the id is known is left to the
 * handler. For a cancellation the id may also be that of a batch, which ImportCanceller looks up
 * before it tries a single import.
 */
const OneImportSchema = z.object({ importId: z.string() });

/** Most handlers check the requests, and answer what is wrong with them. */
export const importChannelConfig = buildChannelConfig((channels) => {
  // The event name is also used as the name of the window's channel, so there is no second list of
  // names to keep in step. In return, a renamed event changes the channel on which the window has
  // to listen. The result of the call is not used, here or in the next loop, so the builder itself
  // has to gather the channels.
  for (const [eventName, schema, description] of SHOWN_EVENTS) {
    channels.withEventChannel(eventName, { rendererChannel: eventName, schema, description });
  }
  // The missing rendererChannel is all that sets these events apart from those above. It matters
  // because a completed import is published under two names: with OPERATION_COMPLETED in the upper
  // table, the window would be told of the same completion twice, once as IMPORT_COMPLETED and
  // once more under the internal name. The same goes for failures and for updates.
  for (const [eventName, schema, description] of INTERNAL_EVENTS) {
    channels.withEventChannel(eventName, { schema, description });
  }
  // A z.custom without a check function gives a value its type and accepts whatever comes, so a
  // changed request type alters what compiles but refuses nothing at run time. A channel without a
  // requestSchema, such as GET_PLUGINS, expects no input. The two lists of what a vault holds may
  // be asked for with no request at all, or with one that leaves out vaultId, so their handlers
  // must cope with both. A request to reprocess carries its consent to deletion in the same flat
  // object, since the two types are intersected and not nested.
  return channels
    .withDirectResponseChannel(V2TestIpcChannel.RECOGNISE_EXPORT, {
      description: "Find out what chosen files and folders hold for one importer",
      requestSchema: z.custom<RecognitionRequest>(),
      responseSchema: z.custom<Recognition>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.SORT_EXPORTS, {
      description: "Find out what chosen files and folders are",
      requestSchema: z.custom<Pick<RecognitionRequest, "paths">>(),
      responseSchema: z.custom<SortedExports>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.COUNT_EXPORT, {
      description: "Count what chosen files and folders hold",
      requestSchema: z.custom<RecognitionRequest>(),
      responseSchema: z.custom<ExportCounts>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.FIND_SOURCE_OF_EXPORT, {
      description: "Find the source that has the account of an export",
      requestSchema: z.custom<OwnerRequest>(),
      responseSchema: z.custom<ExportOwner>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, {
      description: "Look into a folder before it is imported",
      requestSchema: z.custom<FilesystemPickerRequest>(),
      responseSchema: z.custom<FilesystemPickerAnswer>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.ROAM_DISCOVER_GRAPHS, {
      description: "Find the Roam graphs of this machine",
      responseSchema: z.custom<RoamGraphDiscoveryResponse>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.ROAM_GET_BACKUP_DIRECTORY, {
      description: "Find the folder of Roam's backups",
      responseSchema: z.object({ backupDirectory: z.string() }),
    })
    .withDirectResponseChannel(V2TestIpcChannel.ROAM_LIST_IMPORTED_GRAPHS, {
      description: "List the Roam graphs that a vault holds",
      requestSchema: z.custom<{ vaultId?: string } | undefined>(),
      responseSchema: z.custom<ImportedRoamGraphsResponse>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.CHROMIUM_BOOKMARKS_DISCOVER_PROFILES, {
      description: "Find the browser profiles of this machine",
      responseSchema: z.custom<ChromiumBookmarkDiscoveryResponse>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.CHROMIUM_BOOKMARKS_LIST_IMPORTED_PROFILES, {
      description: "List the browser profiles that a vault holds",
      requestSchema: z.custom<{ vaultId?: string } | undefined>(),
      responseSchema: z.custom<ImportedChromiumBookmarkProfilesResponse>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.ROAM_CREATE_SCHEDULE, {
      description: "Schedule imports of Roam graphs",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateRoamSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.IMESSAGE_CREATE_SCHEDULE, {
      description: "Schedule imports of Messages",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateIMessageSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.FILESYSTEM_CREATE_SCHEDULE, {
      description: "Schedule imports of a folder",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateFilesystemSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.APPLE_NOTES_CREATE_SCHEDULE, {
      description: "Schedule imports of Apple Notes",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateAppleNotesSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.CHROMIUM_BOOKMARKS_CREATE_SCHEDULE, {
      description: "Schedule imports of a browser's bookmarks",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateChromiumBookmarksSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.LOCAL_AI_CREATE_SCHEDULE, {
      description: "Schedule imports of a local AI tool",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateLocalAiSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.READWISE_CREATE_SCHEDULE, {
      description: "Schedule imports of Readwise",
      requestSchema: z.custom<ScheduleRequestInputs["handleCreateReadwiseSchedule"]>(),
      responseSchema: z.custom<ScheduleCreation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.LOCAL_AI_DISCOVER_APP_HOME, {
      description: "Find where a local AI tool keeps its records",
      requestSchema: z.custom<{ pluginId: string }>(),
      responseSchema: z.custom<LocalAiAppHomeDiscovery>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.LOCAL_AI_GET_SYNC_STATUS, {
      description: "Tell how the last update of a local AI tool's datastore went",
      requestSchema: z.custom<{ datastoreId: string }>(),
      responseSchema: z.custom<LocalAiSyncStatus>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.LOCAL_AI_RESYNC, {
      description: "Bring the datastore of a local AI tool up to date",
      requestSchema: z.custom<{ datastoreId: string }>(),
      responseSchema: z.custom<LocalAiResyncResponse>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.GET_PLUGINS, {
      description: "List the importers",
      responseSchema: z.custom<V2PluginInfo[]>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.START_IMPORT, {
      description: "Start an import or update",
      requestSchema: z.custom<ImportInput>(),
      responseSchema: z.custom<ImportAcknowledgment>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.GET_STATUS, {
      description: "Find out how far an import has got",
      requestSchema: OneImportSchema,
      responseSchema: z.custom<ImportStatus | null>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.CANCEL_IMPORT, {
      description: "Stop an import",
      requestSchema: OneImportSchema,
      responseSchema: z.custom<ImportCancellation>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.REPROCESS, {
      description: "Import a datastore again from what is known of its source",
      requestSchema: z.custom<ReprocessRequest & DeletionConsent>(),
      responseSchema: z.custom<ImportAcknowledgment>(),
    })
    .withDirectResponseChannel(V2TestIpcChannel.RETRY_INTERRUPTED, {
      description: "Start an interrupted first import once more",
      requestSchema: z.custom<RetryInterruptedRequest>(),
      responseSchema: z.custom<RetryInterruptedImportResult>(),
    });
});
