import { z } from "zod";
import { DATASTORE_ICON_ID_MAX_LENGTH } from "../../../../shared/channels/datastore.ts";

/** "lucide:" and the name of one of that set's icons, or "emoji:" and a single emoji. */
export const DatastoreIconValueSchema = z
  .string()
  .max(DATASTORE_ICON_ID_MAX_LENGTH)
  .regex(/^(lucide:[a-z0-9]+(-[a-z0-9]+)*|emoji:\p{RGI_Emoji})$/v);
export type DatastoreIconValue = z.infer<typeof DatastoreIconValueSchema>;

export const AiAccessSchema = z.enum(["allowed", "denied"]);
export type AiAccess = z.infer<typeof AiAccessSchema>;

/** One imported source of a vault. */
export const DatastoreInfoSchema = z.object({
  _id: z.int(),
  guid: z.string(),
  name: z.string(),
  description: z.string(),
  /** "pending", "active", "failed" or "deleting". */
  status: z.string(),
  ctime: z.number(),
  mtime: z.number(),
  /** 0 where many datastores are looked up at once. */
  blockCount: z.int(),
  datasourceName: z.string().nullable(),
  sourceUri: z.string().nullable().optional(),
  metadata: z.record(z.string(), z.unknown()).nullable().optional(),
});
export type DatastoreInfo = z.infer<typeof DatastoreInfoSchema>;

export const DatastoreListRowSchema = z.object({
  _id: z.int(),
  guid: z.string(),
  name: z.string(),
  description: z.string().nullable(),
  status: z.string(),
  ctime: z.number(),
  mtime: z.number(),
  datasourceName: z.string(),
  icon: DatastoreIconValueSchema.nullable(),
});
export type DatastoreListRow = z.infer<typeof DatastoreListRowSchema>;
