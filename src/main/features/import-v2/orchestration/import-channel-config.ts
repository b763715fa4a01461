import { z } from "zod";
import {
  ImportRunEventType,
  ImportV2EventType,
  V2TestIpcChannel,
} from "../../../../../shared/channels/import.ts";
import {
  ImportCancelledSchema,
  ImportCompletedSchema,
  ImportFailedSchema,
  ImportProgressSchema,
  ImportResumedSchema,
  ImportStartedSchema,
  ImportSuspendedSchema,
} from "../../../../../shared/imports/import-events.ts";
import { buildChannelConfig } from "../../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import type { ChannelConfigBuilder } from "../../../interfaces/SubSystem/channel-config/channel-config-builder.ts";
import type { IpcChannelConfig } from "../../../interfaces/SubSystem/channel-config/subsystem-channel-config.ts";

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

/** Their handlers check the requests, and answer what is wrong with them. */
const SOURCE_REQUESTS = [
  [V2TestIpcChannel.RECOGNISE_EXPORT, "Find out what chosen files and folders hold for one importer"],
  [V2TestIpcChannel.SORT_EXPORTS, "Find out what chosen files and folders are"],
  [V2TestIpcChannel.COUNT_EXPORT, "Count what chosen files and folders hold"],
  [V2TestIpcChannel.FIND_SOURCE_OF_EXPORT, "Find the source that has the account of an export"],
  [V2TestIpcChannel.FILESYSTEM_PICKER_PREFLIGHT, "Look into a folder before it is imported"],
  [V2TestIpcChannel.ROAM_DISCOVER_GRAPHS, "Find the Roam graphs of this machine"],
  [V2TestIpcChannel.ROAM_GET_BACKUP_DIRECTORY, "Find the folder of Roam's backups"],
  [V2TestIpcChannel.ROAM_LIST_IMPORTED_GRAPHS, "List the Roam graphs that a vault holds"],
  [V2TestIpcChannel.CHROMIUM_BOOKMARKS_DISCOVER_PROFILES, "Find the browser profiles of this machine"],
  [
    V2TestIpcChannel.CHROMIUM_BOOKMARKS_LIST_IMPORTED_PROFILES,
    "List the browser profiles that a vault holds",
  ],
  [V2TestIpcChannel.ROAM_CREATE_SCHEDULE, "Schedule imports of Roam graphs"],
  [V2TestIpcChannel.IMESSAGE_CREATE_SCHEDULE, "Schedule imports of Messages"],
  [V2TestIpcChannel.FILESYSTEM_CREATE_SCHEDULE, "Schedule imports of a folder"],
  [V2TestIpcChannel.APPLE_NOTES_CREATE_SCHEDULE, "Schedule imports of Apple Notes"],
  [V2TestIpcChannel.CHROMIUM_BOOKMARKS_CREATE_SCHEDULE, "Schedule imports of a browser's bookmarks"],
  [V2TestIpcChannel.LOCAL_AI_CREATE_SCHEDULE, "Schedule imports of a local AI tool"],
  [V2TestIpcChannel.READWISE_CREATE_SCHEDULE, "Schedule imports of Readwise"],
  [V2TestIpcChannel.LOCAL_AI_DISCOVER_APP_HOME, "Find where a local AI tool keeps its records"],
  [V2TestIpcChannel.LOCAL_AI_GET_SYNC_STATUS, "Tell how the last update of a local AI tool's datastore went"],
  [V2TestIpcChannel.LOCAL_AI_RESYNC, "Bring the datastore of a local AI tool up to date"],
] as const;

type SourceChannels = Record<(typeof SOURCE_REQUESTS)[number][0], IpcChannelConfig>;

const OneImportSchema = z.object({ importId: z.string() });

export const importChannelConfig = buildChannelConfig((channels) => {
  for (const [eventName, schema, description] of SHOWN_EVENTS) {
    channels.withEventChannel(eventName, { rendererChannel: eventName, schema, description });
  }
  for (const [eventName, schema, description] of INTERNAL_EVENTS) {
    channels.withEventChannel(eventName, { schema, description });
  }
  for (const [channel, description] of SOURCE_REQUESTS) {
    channels.withDirectResponseChannel(channel, { description });
  }
  return (
    (channels as ChannelConfigBuilder<SourceChannels>)
      .withDirectResponseChannel(V2TestIpcChannel.GET_PLUGINS, { description: "List the importers" })
      // Its handler checks the request, and answers what is wrong with it.
      .withDirectResponseChannel(V2TestIpcChannel.START_IMPORT, { description: "Start an import or update" })
      .withDirectResponseChannel(V2TestIpcChannel.GET_STATUS, {
        description: "Find out how far an import has got",
        requestSchema: OneImportSchema,
      })
      .withDirectResponseChannel(V2TestIpcChannel.CANCEL_IMPORT, {
        description: "Stop an import",
        requestSchema: OneImportSchema,
      })
      // Their handlers check the requests too.
      .withDirectResponseChannel(V2TestIpcChannel.REPROCESS, {
        description: "Import a datastore again from what is known of its source",
      })
      .withDirectResponseChannel(V2TestIpcChannel.RETRY_INTERRUPTED, {
        description: "Start an interrupted first import once more",
      })
  );
});
