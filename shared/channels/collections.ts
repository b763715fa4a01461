/** What the window asks about collections. Each answer says itself whether it worked. */
export const CollectionIpcChannel = {
  CREATE: "collection:create",
  /** All of it or nothing. */
  CREATE_WITH_ITEMS: "collection:create-with-items",
  /** A draft takes blocks as they are picked, and becomes a collection once it graduates. */
  CREATE_DRAFT: "collection:create-draft",
  GRADUATE: "collection:graduate",
  /** Changes its name, its description or its status, and leaves the others alone. */
  CHANGE: "collection:change",
  /** Deletes the drafts that hold nothing, except those that are open. */
  SWEEP_DRAFTS: "collection:sweep-drafts",
  LIST: "collection:list",
  READ: "collection:read",
  ADD_BLOCK: "collection:add-block",
  /** Puts those at the end that the collection doesn't have. */
  ADD_BLOCKS: "collection:add-blocks",
  REMOVE_BLOCK: "collection:remove-block",
  REMOVE_BLOCKS: "collection:remove-blocks",
  /** Has the items marked whose blocks are gone. */
  MARK_VANISHED: "collection:mark-vanished",
  REORDER: "collection:reorder",
  /** Moves a block behind another one, wherever both are by then. */
  MOVE_BLOCK: "collection:move-block",
  /** Replaces all that the collection holds. */
  SAVE: "collection:save",
  ARCHIVE: "collection:archive",
  DELETE: "collection:delete",
  UPDATE_WORKSPACE_LAYOUT: "collection:update-workspace-layout",
  LINK_PROJECT: "collection:link-project",
  UNLINK_PROJECT: "collection:unlink-project",
  LIST_PROJECTS: "collection:list-projects",
  /** Which collections belong to which projects, in the whole vault. */
  LIST_PROJECT_LINKS: "collection:list-project-links",
} as const;

/** What happens to collections. The window hears most of it under the same names. */
export const CollectionEventType = {
  SERVICE_INITIALIZED: "collection:service-initialized",
  COLLECTION_CREATED: "collection:created",
  COLLECTION_ARCHIVED: "collection:archived",
  COLLECTION_DELETED: "collection:deleted",
  COLLECTION_SAVED: "collection:saved",
  COLLECTION_REORDERED: "collection:reordered",
  COLLECTION_RESOLVED: "collection:resolved",
  COLLECTION_MATERIALIZED: "collection:materialized",
  BLOCK_ADDED: "collection:block-added",
  BLOCK_REMOVED: "collection:block-removed",
  BLOCK_TOMBSTONED: "collection:block-tombstoned",
  PROJECT_LINKED: "collection:project-linked",
  PROJECT_UNLINKED: "collection:project-unlinked",
} as const;

/** What `CACHE_INVALIDATE` calls the matters of collections. */
export const CollectionEntity = { COLLECTIONS: "collections", ITEMS: "collection-items" } as const;
export type CollectionEntity = (typeof CollectionEntity)[keyof typeof CollectionEntity];
