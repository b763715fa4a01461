import type { ZodType } from "zod";
import { CollectionIpcChannel } from "../../../../shared/channels/collections.ts";
import {
  AddBlockRequestSchema,
  AddBlocksRequestSchema,
  ChangeCollectionRequestSchema,
  CollectionBlockRequestSchema,
  CollectionProjectRequestSchema,
  CreateCollectionRequestSchema,
  CreateCollectionWithItemsRequestSchema,
  CreateDraftRequestSchema,
  GraduateCollectionRequestSchema,
  ListCollectionsRequestSchema,
  MoveBlockRequestSchema,
  OfCollectionSchema,
  OfVaultSchema,
  RemoveBlocksRequestSchema,
  ReorderCollectionRequestSchema,
  SaveCollectionRequestSchema,
  SweepDraftsRequestSchema,
  UpdateCollectionLayoutRequestSchema,
} from "../../../../shared/collections/collection-requests.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { ChannelAnswer, ChannelName } from "../../interfaces/SubSystem/base/ipc-handler.ts";
import type { collectionChannelConfig } from "./collection-channel-config.ts";
import type { CollectionHandlers } from "./collection-handlers.ts";
import type { CollectionService } from "./collection-service.ts";
import type { CollectionSubsystem } from "./collection-subsystem.ts";

type Channels = typeof collectionChannelConfig;

interface CollectionDesk {
  readonly subsystem: Pick<CollectionSubsystem, "onIpcEvent">;
  readonly service: CollectionService;
  readonly handlers: CollectionHandlers;
  readonly logger: NamedLogger;
}

/** Lets the window work with collections. It is told what is wrong with a request. */
export function answerCollectionRequests({ subsystem, service, handlers, logger }: CollectionDesk): void {
  const channels = CollectionIpcChannel;
  answer(channels.CREATE, CreateCollectionRequestSchema, (request) => handlers.create(request));
  answer(channels.CREATE_WITH_ITEMS, CreateCollectionWithItemsRequestSchema, (request) =>
    handlers.createWithItems(request),
  );
  answer(channels.CREATE_DRAFT, CreateDraftRequestSchema, (request) => handlers.createDraft(request));
  answer(channels.GRADUATE, GraduateCollectionRequestSchema, (request) => handlers.graduate(request));
  answer(channels.CHANGE, ChangeCollectionRequestSchema, (request) => handlers.change(request));
  answer(channels.SWEEP_DRAFTS, SweepDraftsRequestSchema, (request) => handlers.sweepDrafts(request));
  answer(channels.LIST, ListCollectionsRequestSchema, async ({ vaultId, ...request }) => {
    const { collections, error } = await service.listCollections(vaultId, request);
    if (error !== undefined) throw new Error(error);
    return { collections };
  });
  answer(channels.READ, OfCollectionSchema, ({ vaultId, collectionId }) =>
    service.readCollection(vaultId, collectionId),
  );
  answer(channels.ADD_BLOCK, AddBlockRequestSchema, (request) => handlers.addBlock(request));
  answer(channels.ADD_BLOCKS, AddBlocksRequestSchema, (request) => handlers.addBlocks(request));
  answer(channels.REMOVE_BLOCK, CollectionBlockRequestSchema, (request) => handlers.removeBlock(request));
  answer(channels.REMOVE_BLOCKS, RemoveBlocksRequestSchema, (request) => handlers.removeBlocks(request));
  answer(channels.MARK_VANISHED, OfCollectionSchema, (request) => handlers.markVanished(request));
  answer(channels.REORDER, ReorderCollectionRequestSchema, (request) => handlers.reorder(request));
  answer(channels.MOVE_BLOCK, MoveBlockRequestSchema, (request) => handlers.moveBlock(request));
  answer(channels.SAVE, SaveCollectionRequestSchema, (request) => handlers.save(request));
  answer(channels.ARCHIVE, OfCollectionSchema, (request) => handlers.archive(request));
  answer(channels.DELETE, OfCollectionSchema, (request) => handlers.delete(request));
  answer(
    channels.UPDATE_WORKSPACE_LAYOUT,
    UpdateCollectionLayoutRequestSchema,
    ({ vaultId, collectionId, layout }) => service.updateWorkspaceLayout(vaultId, collectionId, layout),
  );
  answer(channels.LINK_PROJECT, CollectionProjectRequestSchema, (request) => handlers.linkProject(request));
  answer(channels.UNLINK_PROJECT, CollectionProjectRequestSchema, (request) =>
    handlers.unlinkProject(request),
  );
  answer(channels.LIST_PROJECTS, OfCollectionSchema, ({ vaultId, collectionId }) =>
    service.listProjectsForCollection(vaultId, collectionId),
  );
  answer(channels.LIST_PROJECT_LINKS, OfVaultSchema, ({ vaultId }) => service.listProjectLinks(vaultId));

  function answer<Channel extends ChannelName<Channels>, Request>(
    channel: Channel,
    schema: ZodType<Request>,
    handle: (request: Request) => Promise<ChannelAnswer<Channels, Channel>>,
  ): void {
    subsystem.onIpcEvent(channel, async (payload) => {
      const { data, error } = schema.safeParse(payload);
      if (!error) return handle(data);
      const name = channel.slice(channel.indexOf(":") + 1);
      logger.warn(`[CollectionSubsystem] ${name} payload rejected`, { issues: error.issues });
      const refusal = { success: false, error: error.issues.map(({ message }) => message).join(", ") };
      return refusal as ChannelAnswer<Channels, Channel>;
    });
  }
}
