import { CollectionEntity, CollectionEventType } from "../../../../shared/channels/collections.ts";
import type { Collection } from "../../../../shared/collections/collection-record.ts";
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
  MoveBlockRequest,
  OfCollection,
  RemoveBlocksRequest,
  ReorderCollectionRequest,
  SaveCollectionRequest,
  SweepDraftsRequest,
} from "../../../../shared/collections/collection-requests.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import type { CollectionAnnouncer } from "./collection-announcer.ts";
import type { CollectionService } from "./collection-service.ts";

const UNUSUALLY_MANY_ITEMS = 2000;
const { COLLECTIONS, ITEMS } = CollectionEntity;

/** Does what the window asks of collections, and tells whoever follows them once it is done. */
export class CollectionHandlers {
  readonly #service: CollectionService;
  readonly #announcer: CollectionAnnouncer;
  readonly #logger: NamedLogger;

  constructor(service: CollectionService, announcer: CollectionAnnouncer, logger: NamedLogger) {
    this.#service = service;
    this.#announcer = announcer;
    this.#logger = logger;
  }

  async create({ vaultId, ...request }: CreateCollectionRequest) {
    this.#logger.info("[CollectionSubsystem] Create collection request", { name: request.name, vaultId });
    const created = await this.#service.createCollection(vaultId, request);
    if (created.success) {
      this.#announceCreation(vaultId, created.collection);
      this.#announcer.announceChange(vaultId, [created.collection._id], "insert", COLLECTIONS);
    }
    return created;
  }

  async createWithItems({ vaultId, ...request }: CreateCollectionWithItemsRequest) {
    const details = { name: request.name, vaultId, itemCount: request.orderedBlockUids.length };
    this.#logger.info("[CollectionSubsystem] Create-with-items request", details);
    const created = await this.#service.createWithItems(vaultId, request);
    if (created.success) {
      const { itemCount, collection } = created;
      const { _id: collectionId, guid: collectionGuid } = collection;
      this.#announceCreation(vaultId, collection);
      this.#announcer.publish(CollectionEventType.COLLECTION_SAVED, {
        collectionId,
        collectionGuid,
        vaultId,
        itemCount,
      });
      this.#announcer.announceChange(vaultId, [collectionId], "insert", COLLECTIONS, ITEMS);
    }
    return created;
  }

  async createDraft({ vaultId, ...request }: CreateDraftRequest) {
    const created = await this.#service.createDraft(vaultId, request);
    if (created.success) {
      this.#announcer.announceChange(vaultId, [created.collection._id], "insert", COLLECTIONS);
    }
    return created;
  }

  async graduate({ vaultId, collectionId, ...request }: GraduateCollectionRequest) {
    const graduated = await this.#service.graduate(vaultId, collectionId, request);
    if (graduated.success) this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS);
    return graduated;
  }

  async change({ vaultId, collectionId, ...changes }: ChangeCollectionRequest) {
    const changed = await this.#service.changeCollection(vaultId, collectionId, changes);
    if (changed.success) this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS);
    return changed;
  }

  async sweepDrafts({ vaultId, exceptIds }: SweepDraftsRequest) {
    const swept = await this.#service.sweepEmptyDrafts(vaultId, { exceptIds });
    const { deletedIds } = swept;
    if (deletedIds.length > 0) this.#announcer.announceChange(vaultId, deletedIds, "delete", COLLECTIONS);
    return swept;
  }

  async addBlock(request: AddBlockRequest) {
    const { vaultId, collectionId, ...block } = request;
    const added = await this.#service.addBlock(vaultId, collectionId, block);
    this.#announceOutcome(CollectionEventType.BLOCK_ADDED, request, added);
    return added;
  }

  async addBlocks(request: AddBlocksRequest) {
    const { vaultId, collectionId, orderedBlockUids } = request;
    const added = await this.#service.addBlocks(vaultId, collectionId, orderedBlockUids);
    if (!added.success || added.addedCount === 0) return added;
    const { addedCount, collectionGuid } = added;
    const event = { vaultId, collectionId, collectionGuid, addedCount };
    this.#announcer.publish(CollectionEventType.BLOCK_ADDED, event);
    this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS, ITEMS);
    return added;
  }

  async removeBlock(request: CollectionBlockRequest) {
    const { vaultId, collectionId, blockSourceUid } = request;
    const removed = await this.#service.removeBlock(vaultId, collectionId, blockSourceUid);
    this.#announceOutcome(CollectionEventType.BLOCK_REMOVED, request, removed);
    return removed;
  }

  async removeBlocks(request: RemoveBlocksRequest) {
    const { vaultId, collectionId, blockSourceUids } = request;
    const removed = await this.#service.removeBlocks(vaultId, collectionId, blockSourceUids);
    const event = { vaultId, collectionId, removedCount: blockSourceUids.length };
    this.#announceOutcome(CollectionEventType.BLOCK_REMOVED, event, removed);
    return removed;
  }

  async moveBlock(request: MoveBlockRequest) {
    const { vaultId, collectionId, blockSourceUid, behindUid } = request;
    const moved = await this.#service.moveBlock(vaultId, collectionId, blockSourceUid, behindUid);
    this.#announceOutcome(CollectionEventType.COLLECTION_REORDERED, request, moved);
    return moved;
  }

  async reorder(request: ReorderCollectionRequest) {
    const { vaultId, collectionId, fromPosition, toPosition } = request;
    const reordered = await this.#service.reorder(vaultId, collectionId, fromPosition, toPosition);
    this.#announceOutcome(CollectionEventType.COLLECTION_REORDERED, request, reordered);
    return reordered;
  }

  markVanished({ vaultId, collectionId }: OfCollection) {
    return this.#service.markVanished(vaultId, collectionId, (item, guid) =>
      this.#announcer.announceVanishedItem(vaultId, guid, item),
    );
  }

  async save({ vaultId, collectionId, orderedBlockUids }: SaveCollectionRequest) {
    const approxCount = orderedBlockUids.length;
    if (approxCount > UNUSUALLY_MANY_ITEMS) {
      const message = `[CollectionSubsystem] save payload exceeds ${UNUSUALLY_MANY_ITEMS} items`;
      this.#logger.warn(message, { collectionId, approxCount });
    }
    const saved = await this.#service.saveCollection(vaultId, collectionId, orderedBlockUids);
    if (!saved.success) return saved;
    const { collectionGuid, itemCount } = saved;
    if (collectionGuid) {
      const event = { collectionId, collectionGuid, vaultId, itemCount };
      this.#announcer.publish(CollectionEventType.COLLECTION_SAVED, event);
    } else {
      const message =
        "[CollectionSubsystem] saveCollection succeeded but returned no collectionGuid; skipping COLLECTION_SAVED event";
      this.#logger.warn(message, { collectionId });
    }
    this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS, ITEMS);
    return saved;
  }

  async archive(request: OfCollection) {
    const archived = await this.#service.archiveCollection(request.vaultId, request.collectionId);
    this.#announceOutcome(CollectionEventType.COLLECTION_ARCHIVED, request, archived);
    return archived;
  }

  async delete(request: OfCollection) {
    const deleted = await this.#service.deleteCollection(request.vaultId, request.collectionId);
    this.#announceOutcome(CollectionEventType.COLLECTION_DELETED, request, deleted, "delete");
    return deleted;
  }

  async linkProject({ vaultId, collectionId, projectId }: CollectionProjectRequest) {
    const linked = await this.#service.linkProject(vaultId, collectionId, projectId);
    if (linked.success) {
      this.#announcer.publish(CollectionEventType.PROJECT_LINKED, { vaultId, collectionId, projectId });
      this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS);
    }
    return linked;
  }

  async unlinkProject({ vaultId, collectionId, projectId }: CollectionProjectRequest) {
    const unlinked = await this.#service.unlinkProject(vaultId, collectionId, projectId);
    if (unlinked.success) {
      this.#announcer.publish(CollectionEventType.PROJECT_UNLINKED, { vaultId, collectionId, projectId });
      this.#announcer.announceChange(vaultId, [collectionId], "update", COLLECTIONS);
    }
    return unlinked;
  }

  #announceCreation(vaultId: string, { _id: collectionId, guid: collectionGuid, name }: Collection): void {
    const event = { collectionId, collectionGuid, name, vaultId };
    this.#announcer.publish(CollectionEventType.COLLECTION_CREATED, event);
  }

  /** What concerned no collection has changed none. */
  #announceOutcome(
    eventType: string,
    request: OfCollection,
    outcome: { readonly success: boolean; readonly collectionGuid?: string | undefined },
    operation = "update",
  ): void {
    const { vaultId, collectionId } = request;
    const { success, collectionGuid } = outcome;
    if (!success || !collectionGuid) return;
    this.#announcer.publish(eventType, { ...request, collectionGuid });
    this.#announcer.announceChange(vaultId, [collectionId], operation, COLLECTIONS, ITEMS);
  }
}
