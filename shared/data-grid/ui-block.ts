import { z } from "zod";

export const LINK_PREVIEW_STATUSES = [
  "ready",
  "not_found",
  "blocked",
  "timeout",
  "unsupported",
  "error",
] as const;

export const LinkPreviewStatusSchema = z.enum(LINK_PREVIEW_STATUSES);
export type LinkPreviewStatus = z.infer<typeof LinkPreviewStatusSchema>;

export const DEAD_LINK_PREVIEW_STATUSES = LINK_PREVIEW_STATUSES.filter((status) => status !== "ready");

/** A block as the window sees it. */
export const UiBlockSchema = z.object({
  _id: z.int(),
  sourceUid: z.string(),
  content: z.string(),
  sequence: z.number(),
  createdTime: z.date(),
  editedTime: z.date(),
  datastoreId: z.int(),
  datastoreName: z.string(),
  datasourceId: z.int(),
  datasourceName: z.string(),
  rootId: z.int().nullable(),
  container: z.int().nullable(),
  /** The source ids of the block's ancestors, from the root down. */
  idPath: z.array(z.string()),
  /** People navigate to it. */
  isBoundary: z.boolean(),
  /** It can be browsed as an entry of its datastore. */
  isEntry: z.boolean(),
  offsetContent: z.object({ text: z.string(), blocks: z.array(z.unknown()), marks: z.array(z.unknown()) }),
  metadata: z.record(z.string(), z.unknown()),
  /** Milliseconds since the epoch by the name of the date. */
  dateFields: z.record(z.string(), z.number()),
  startDate: z.number().optional(),
  endDate: z.number().optional(),
  bookmarkUrl: z.string().nullable(),
  linkPreviewStatus: LinkPreviewStatusSchema.nullable(),
  linkPreviewFetchedAt: z.date().nullable(),
  linkPreviewExpiresAt: z.date().nullable(),
  linkPreviewHasImage: z.boolean(),
  linkPreviewHasFavicon: z.boolean(),
  /** The folders, labels or the notebook in which an entry lies. Only lists tell them. */
  folders: z.array(z.string()).optional(),
  /** A mail only quotes it. Only searches tell that. */
  isQuoted: z.boolean().optional(),
});

export type UiBlock = z.infer<typeof UiBlockSchema>;
