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
