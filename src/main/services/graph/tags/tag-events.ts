import { z } from "zod";

const common = { vaultId: z.string(), tagId: z.int() };
const member = { ...common, memberType: z.enum(["block", "datastore"]), memberId: z.int() };

export const MemberAddedSchema = z.object({ ...member, timestamp: z.number() });
export const MemberRemovedSchema = z.object(member);
export const TagUnarchivedSchema = z.object({ ...common, timestamp: z.number() });
export const TagMergedSchema = z.object({
  vaultId: common.vaultId,
  sourceTagId: common.tagId,
  targetTagId: common.tagId,
});

/** Names the tag, or holds its whole record. */
export const TagDeletedSchema = z.union([
  z.object(common),
  z
    .object({ vaultId: common.vaultId, tag: z.object({ _id: common.tagId }) })
    .transform(({ vaultId, tag }) => ({ vaultId, tagId: tag._id })),
]);

export type MemberAdded = z.infer<typeof MemberAddedSchema>;
export type MemberRemoved = z.infer<typeof MemberRemovedSchema>;
export type TagDeleted = z.infer<typeof TagDeletedSchema>;
export type TagUnarchived = z.infer<typeof TagUnarchivedSchema>;
export type TagMerged = z.infer<typeof TagMergedSchema>;
