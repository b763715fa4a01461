import { z } from "zod";
import { OfVaultSchema } from "../datastore-requests.ts";

const Bytes = z.int().min(0);

export const MeasureStorageRequestSchema = OfVaultSchema.extend({
  datastoreGuid: z.string().min(1).optional().describe("Leaves out the others"),
});
export type MeasureStorageRequest = z.infer<typeof MeasureStorageRequestSchema>;

/** What the files of a datastore take on the disk, and what could go. */
const MeasuredDatastoreSchema = z.object({
  attachmentBytes: Bytes,
  /** Copies of what was imported. */
  archiveBytes: Bytes,
  /** Snapshots and changes. */
  historyBytes: Bytes,
  /** Snapshots that follow from later ones, or will when that has been verified. */
  snapshots: z.object({
    totalBytes: Bytes,
    readyBytes: Bytes,
    unverifiedBytes: Bytes,
    needsOptIn: z.boolean(),
  }),
  /** Older copies of what was imported that hold nothing that the vault still needs. */
  spareCopyBytes: Bytes,
  /** What a rewind has undone, if it could be made permanent. */
  undone: z
    .object({ rewindSequence: z.int(), snapshotBytes: Bytes, archiveBytes: Bytes, needsOptIn: z.boolean() })
    .nullable(),
});
export type MeasuredDatastore = z.infer<typeof MeasuredDatastoreSchema>;

export const MeasureStorageResponseSchema = z.object({
  /** The vault's database with its full text. */
  databaseBytes: Bytes,
  vectorBytes: Bytes,
  /**
   * What the vault's database could only give back if it was rebuilt, and the room that this needs meanwhile. Null for one
   * that becomes smaller by itself.
   */
  shrinking: z.object({ spareBytes: Bytes, neededBytes: Bytes }).nullable(),
  /** Files of databases that others have replaced, which aren't part of the vault's database. */
  replacedDatabases: z.array(z.object({ path: z.string(), bytes: Bytes, replacedAt: z.number().nullable() })),
  /** Datastores that are gone, but for their files. */
  deletedDatastores: z.array(z.object({ guid: z.string(), name: z.string().nullable(), bytes: Bytes })),
  /** Of web pages, with the size of their pictures. */
  linkPreviews: z.object({ count: Bytes, pictureBytes: Bytes }),
  datastores: z.array(MeasuredDatastoreSchema.extend({ guid: z.string(), name: z.string() })),
  /** Those that could not be measured. */
  failedCount: Bytes,
});
export type StorageUse = z.infer<typeof MeasureStorageResponseSchema>;

export const DeleteKeptFilesRequestSchema = OfVaultSchema.extend({
  datastoreGuids: z.array(z.string()).describe("Of deleted datastores whose files were to stay"),
});
export type DeleteKeptFilesRequest = z.infer<typeof DeleteKeptFilesRequestSchema>;
export const DeleteKeptFilesResponseSchema = z.object({
  /** Folders that are still there, at least in part. */
  failedCount: Bytes,
});
export type DeleteKeptFilesResponse = z.infer<typeof DeleteKeptFilesResponseSchema>;

export const DeleteReplacedRequestSchema = OfVaultSchema.extend({
  paths: z.array(z.string()).describe("Of databases that others have replaced"),
});
export type DeleteReplacedRequest = z.infer<typeof DeleteReplacedRequestSchema>;
export const DeleteReplacedResponseSchema = z.object({ failedCount: Bytes });
export type DeleteReplacedResponse = z.infer<typeof DeleteReplacedResponseSchema>;

export const OptimizeStorageRequestSchema = z.object({});

export const StopPruneRequestSchema = z.object({});
export const StopPruneResponseSchema = z.object({ success: z.literal(true) });
