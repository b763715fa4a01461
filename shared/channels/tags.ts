/** What happens to the user's tags. Each payload names the `vaultId`, and is published once the change is stored. */
export const TagEventType = {
  MEMBER_ADDED: "tag:member-added",
  MEMBER_REMOVED: "tag:member-removed",
  TAG_DELETED: "tag:tag-deleted",
  TAG_ARCHIVED: "tag:tag-archived",
  TAG_UNARCHIVED: "tag:tag-unarchived",
  TAG_MERGED: "tag:tag-merged",
} as const;
