import { z } from "zod";
import { CollectionEventType, CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import { ExportEventType } from "../../../../shared/channels/export.ts";
import type {
  AddBlockRequest,
  AddBlocksRequest,
  ChangeCollectionRequest,
  CollectionBlockRequest,
  CollectionProjectRequest,
  CreateCollectionRequest,
  CreateCollectionWithItemsRequest,
  CreateDraftRequest,
  GraduateCollectionRequest,
  ListCollectionsRequest,
  MoveBlockRequest,
  OfCollection,
  OfVault,
  RemoveBlocksRequest,
  ReorderCollectionRequest,
  SaveCollectionRequest,
  SweepDraftsRequest,
  UpdateCollectionLayoutRequest,
} from "../../../../shared/collections/collection-requests.ts";
import {
  ChangedCollectionSchema,
  CollectionListingSchema,
  CollectionOutcomeSchema,
  CollectionStatusChangeSchema,
  CreatedCollectionSchema,
  FilledCollectionSchema,
  GrownCollectionSchema,
  LinkedProjectsSchema,
  MarkedCollectionSchema,
  type ProjectLinks,
  ReadCollectionSchema,
  RefusalSchema,
  SavedCollectionSchema,
  SweptDraftsSchema,
} from "../../../../shared/collections/collection-results.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

const EVENTS_FOR_THE_WINDOW = [
  CollectionEventType.COLLECTION_CREATED,
  CollectionEventType.COLLECTION_ARCHIVED,
  CollectionEventType.COLLECTION_DELETED,
  CollectionEventType.BLOCK_ADDED,
  CollectionEventType.BLOCK_REMOVED,
  CollectionEventType.COLLECTION_SAVED,
  CollectionEventType.COLLECTION_REORDERED,
  CollectionEventType.PROJECT_LINKED,
  CollectionEventType.PROJECT_UNLINKED,
  ExportEventType.PROGRESS,
] as const;

/** Requests are checked where they are answered, so that the window hears what is wrong with them. */
export const collectionChannelConfig = buildChannelConfig((channels) => {
  for (const event of EVENTS_FOR_THE_WINDOW) channels.withEventChannel(event, { rendererChannel: event });
  return channels
    .withEventChannel(CollectionEventType.SERVICE_INITIALIZED, { priority: "low" })
    .withEventChannel(CollectionEventType.BLOCK_TOMBSTONED, {})
    .withEventChannel(CollectionEventType.COLLECTION_RESOLVED, {
      rendererChannel: CollectionEventType.COLLECTION_RESOLVED,
      priority: "low",
    })
    .withDirectResponseChannel(CollectionIpcChannel.CREATE, {
      requestSchema: z.custom<CreateCollectionRequest>(),
      responseSchema: CreatedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.CREATE_WITH_ITEMS, {
      requestSchema: z.custom<CreateCollectionWithItemsRequest>(),
      responseSchema: FilledCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.CREATE_DRAFT, {
      requestSchema: z.custom<CreateDraftRequest>(),
      responseSchema: CreatedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.GRADUATE, {
      requestSchema: z.custom<GraduateCollectionRequest>(),
      responseSchema: CollectionStatusChangeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.CHANGE, {
      requestSchema: z.custom<ChangeCollectionRequest>(),
      responseSchema: CollectionStatusChangeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.SWEEP_DRAFTS, {
      requestSchema: z.custom<SweepDraftsRequest>(),
      responseSchema: SweptDraftsSchema.or(RefusalSchema),
    })
    .withDirectResponseChannel(CollectionIpcChannel.LIST, {
      requestSchema: z.custom<ListCollectionsRequest>(),
      responseSchema: CollectionListingSchema.omit({ error: true }).or(RefusalSchema),
    })
    .withDirectResponseChannel(CollectionIpcChannel.READ, {
      requestSchema: z.custom<OfCollection>(),
      responseSchema: ReadCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.ADD_BLOCK, {
      requestSchema: z.custom<AddBlockRequest>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.ADD_BLOCKS, {
      requestSchema: z.custom<AddBlocksRequest>(),
      responseSchema: GrownCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.REMOVE_BLOCK, {
      requestSchema: z.custom<CollectionBlockRequest>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.REMOVE_BLOCKS, {
      requestSchema: z.custom<RemoveBlocksRequest>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.MARK_VANISHED, {
      requestSchema: z.custom<OfCollection>(),
      responseSchema: MarkedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.REORDER, {
      requestSchema: z.custom<ReorderCollectionRequest>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.MOVE_BLOCK, {
      requestSchema: z.custom<MoveBlockRequest>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.SAVE, {
      requestSchema: z.custom<SaveCollectionRequest>(),
      responseSchema: SavedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.ARCHIVE, {
      requestSchema: z.custom<OfCollection>(),
      responseSchema: CollectionStatusChangeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.DELETE, {
      requestSchema: z.custom<OfCollection>(),
      responseSchema: ChangedCollectionSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.UPDATE_WORKSPACE_LAYOUT, {
      requestSchema: z.custom<UpdateCollectionLayoutRequest>(),
      responseSchema: CollectionOutcomeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.LINK_PROJECT, {
      requestSchema: z.custom<CollectionProjectRequest>(),
      responseSchema: CollectionOutcomeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.UNLINK_PROJECT, {
      requestSchema: z.custom<CollectionProjectRequest>(),
      responseSchema: CollectionOutcomeSchema,
    })
    .withDirectResponseChannel(CollectionIpcChannel.LIST_PROJECTS, {
      requestSchema: z.custom<OfCollection>(),
      responseSchema: LinkedProjectsSchema.or(RefusalSchema),
    })
    .withDirectResponseChannel(CollectionIpcChannel.LIST_PROJECT_LINKS, {
      requestSchema: z.custom<OfVault>(),
      responseSchema: z.custom<ProjectLinks>().or(RefusalSchema),
    });
});
