import { DatastoreIpcChannel } from "../../../../shared/channels/datastore.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";
import { datastoreEventChannels } from "./datastore-events.ts";
import { DatastoreInfoSchema } from "./datastore-records.ts";
import {
  BulkDeleteAcknowledgmentSchema,
  BulkDeleteDatastoreRequestSchema,
  CheckDatastoreNameUniquenessRequestSchema,
  CheckDatastoreNameUniquenessResponseSchema,
  DeleteDatastoreRequestSchema,
  DeleteDatastoreResponseSchema,
  GetAiAccessRequestSchema,
  GetAiAccessResponseSchema,
  GetDatastoreByGuidRequestSchema,
  GetDatastoreByIdRequestSchema,
  PreviewDeletionRequestSchema,
  PreviewDeletionResponseSchema,
  RenameDatastoreRequestSchema,
  RenameDatastoreResponseSchema,
  SetAiAccessRequestSchema,
  SetAiAccessResponseSchema,
  SetDatasourceAiAccessRequestSchema,
  SetDatasourceAiAccessResponseSchema,
  UpdateDatastoreDescriptionRequestSchema,
  UpdateDatastoreDescriptionResponseSchema,
  UpdateDatastorePropertyRequestSchema,
  UpdateDatastorePropertyResponseSchema,
} from "./datastore-requests.ts";
import {
  GetEvaluationReportRequestSchema,
  GetEvaluationReportResponseSchema,
  GetEventPackageManifestRequestSchema,
  GetEventPackageManifestResponseSchema,
  ResolveResourceRequestSchema,
  ResolveResourceResponseSchema,
} from "./inspection/event-package-records.ts";
import { OfDatastoreGuidSchema } from "./inspection/inspection-records.ts";
import { RewindAnswerSchema, RewindWishSchema } from "./inspection/rewind-records.ts";
import { OptimizeStorageOutputSchema } from "./maintenance/maintenance-records.ts";
import {
  ExecutePruneRequestSchema,
  ExecutePruneResponseSchema,
  ExecuteTailPruneRequestSchema,
  ExecuteTailPruneResponseSchema,
  PreviewPruneRequestSchema,
  PreviewPruneResponseSchema,
  PreviewTailPruneRequestSchema,
  PreviewTailPruneResponseSchema,
  VerifyChainsNowRequestSchema,
  VerifyChainsNowResponseSchema,
} from "./retention/retention-records.ts";

import {
  CancelRewindRequestSchema,
  CancelRewindResponseSchema,
  GetChangesRequestSchema,
  GetChangesResponseSchema,
  GetFileChangesRequestSchema,
  GetFileChangesResponseSchema,
  GetTimelineRequestSchema,
  GetTimelineResponseSchema,
  ListRewindsRequestSchema,
  ListRewindsResponseSchema,
  PreviewRewindRequestSchema,
  PreviewRewindResponseSchema,
  UnrepairableFilesSchema,
} from "./review/review-records.ts";
import {
  DeleteKeptFilesRequestSchema,
  DeleteKeptFilesResponseSchema,
  DeleteReplacedRequestSchema,
  DeleteReplacedResponseSchema,
  MeasureStorageRequestSchema,
  MeasureStorageResponseSchema,
  OptimizeStorageRequestSchema,
  StopPruneRequestSchema,
  StopPruneResponseSchema,
} from "./storage/storage-records.ts";

export const datastoreChannelConfig = buildChannelConfig((channels) => {
  for (const [eventName, config] of datastoreEventChannels) channels.withEventChannel(eventName, config);
  return channels
    .withDirectResponseChannel(DatastoreIpcChannel.GET_DATASTORE_BY_ID, {
      description: "Get a datastore by its `_id`",
      requestSchema: GetDatastoreByIdRequestSchema,
      responseSchema: DatastoreInfoSchema.nullable(),
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_DATASTORE_BY_GUID, {
      description: "Get a datastore by its GUID",
      requestSchema: GetDatastoreByGuidRequestSchema,
      responseSchema: DatastoreInfoSchema.nullable(),
    })
    .withDirectResponseChannel(DatastoreIpcChannel.CHECK_NAME_UNIQUENESS, {
      description: "Find out whether a datastore's name is taken",
      requestSchema: CheckDatastoreNameUniquenessRequestSchema,
      responseSchema: CheckDatastoreNameUniquenessResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.RENAME_DATASTORE, {
      description: "Rename a datastore",
      requestSchema: RenameDatastoreRequestSchema,
      responseSchema: RenameDatastoreResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.UPDATE_DESCRIPTION, {
      description: "Change a datastore's description",
      requestSchema: UpdateDatastoreDescriptionRequestSchema,
      responseSchema: UpdateDatastoreDescriptionResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.UPDATE_PROPERTY, {
      description: "Change a datastore's icon",
      requestSchema: UpdateDatastorePropertyRequestSchema,
      responseSchema: UpdateDatastorePropertyResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.SET_AI_ACCESS, {
      description: "Open a datastore to the AI, or close it",
      requestSchema: SetAiAccessRequestSchema,
      responseSchema: SetAiAccessResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_AI_ACCESS, {
      description: "Find out whether a datastore is open to the AI",
      requestSchema: GetAiAccessRequestSchema,
      responseSchema: GetAiAccessResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.SET_DATASOURCE_AI_ACCESS, {
      description: "Open all datastores of a datasource to the AI, or close them",
      requestSchema: SetDatasourceAiAccessRequestSchema,
      responseSchema: SetDatasourceAiAccessResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.DELETE_DATASTORE, {
      description: "Delete a datastore",
      requestSchema: DeleteDatastoreRequestSchema,
      responseSchema: DeleteDatastoreResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.PREVIEW_DELETION, {
      description: "Tell what would go with datastores, and what would stay",
      requestSchema: PreviewDeletionRequestSchema,
      responseSchema: PreviewDeletionResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.BULK_DELETE, {
      description: "Delete several datastores, one after another",
      requestSchema: BulkDeleteDatastoreRequestSchema,
      responseSchema: BulkDeleteAcknowledgmentSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.RESOLVE_RESOURCE, {
      description: "Find a stored attachment",
      requestSchema: ResolveResourceRequestSchema,
      responseSchema: ResolveResourceResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_EVENT_PACKAGE_MANIFEST, {
      description: "List what is kept of an import",
      requestSchema: GetEventPackageManifestRequestSchema,
      responseSchema: GetEventPackageManifestResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_EVALUATION_REPORT, {
      description: "Get the quality report of an import",
      requestSchema: GetEvaluationReportRequestSchema,
      responseSchema: GetEvaluationReportResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.PREVIEW_PRUNE, {
      description: "Tell which old snapshots could be removed",
      requestSchema: PreviewPruneRequestSchema,
      responseSchema: PreviewPruneResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.EXECUTE_PRUNE, {
      description: "Remove old snapshots",
      requestSchema: ExecutePruneRequestSchema,
      responseSchema: ExecutePruneResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.PREVIEW_TAIL_PRUNE, {
      description: "Tell what making a rewind permanent would remove",
      requestSchema: PreviewTailPruneRequestSchema,
      responseSchema: PreviewTailPruneResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.EXECUTE_TAIL_PRUNE, {
      description: "Make a rewind permanent",
      requestSchema: ExecuteTailPruneRequestSchema,
      responseSchema: ExecuteTailPruneResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.VERIFY_CHAINS_NOW, {
      description: "Check the history of every datastore of the active vault",
      requestSchema: VerifyChainsNowRequestSchema,
      responseSchema: VerifyChainsNowResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_TIMELINE, {
      description: "List what happened to a datastore, the newest first",
      requestSchema: GetTimelineRequestSchema,
      responseSchema: GetTimelineResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.LIST_REWINDS, {
      description: "List when datastores of a vault went back to an earlier state, the newest first",
      requestSchema: ListRewindsRequestSchema,
      responseSchema: ListRewindsResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_CHANGES, {
      description: "Show what an event did to the texts of its datastore",
      requestSchema: GetChangesRequestSchema,
      responseSchema: GetChangesResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.GET_FILE_CHANGES, {
      description: "List the attachments that came and went with an event",
      requestSchema: GetFileChangesRequestSchema,
      responseSchema: GetFileChangesResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.LIST_UNREPAIRABLE_FILES, {
      description: "Name the files of a datastore's source that can't be read again from its copies",
      requestSchema: OfDatastoreGuidSchema,
      responseSchema: UnrepairableFilesSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.PREVIEW_REWIND, {
      description: "Tell what taking a datastore back to an earlier state would do",
      requestSchema: PreviewRewindRequestSchema,
      responseSchema: PreviewRewindResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.REWIND, {
      description: "Take a datastore back to an earlier state",
      requestSchema: RewindWishSchema,
      responseSchema: RewindAnswerSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.CANCEL_REWIND, {
      description: "End a rewind or its preview, unless it has begun to write",
      requestSchema: CancelRewindRequestSchema,
      responseSchema: CancelRewindResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.MEASURE_STORAGE, {
      description: "Tell what a vault takes on the disk, and what could go",
      requestSchema: MeasureStorageRequestSchema,
      responseSchema: MeasureStorageResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.OPTIMIZE_STORAGE, {
      description: "Rebuild the active vault's database, so that it takes no more space than it needs",
      requestSchema: OptimizeStorageRequestSchema,
      responseSchema: OptimizeStorageOutputSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.DELETE_KEPT_FILES, {
      description: "Delete files that stayed when their datastores were deleted",
      requestSchema: DeleteKeptFilesRequestSchema,
      responseSchema: DeleteKeptFilesResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.DELETE_REPLACED_DATABASES, {
      description: "Delete databases of a vault that others have replaced",
      requestSchema: DeleteReplacedRequestSchema,
      responseSchema: DeleteReplacedResponseSchema,
    })
    .withDirectResponseChannel(DatastoreIpcChannel.STOP_PRUNE, {
      description: "End the removal of old snapshots, and the check before it",
      requestSchema: StopPruneRequestSchema,
      responseSchema: StopPruneResponseSchema,
    });
});
