import { z } from "zod";

const STATUSES = ["included", "denied", "missing", "disabled", "tombstoned"] as const;
/** What has become of a picked source. */
export const SourceStatusSchema = z.enum(STATUSES);

export const SourceKindSchema = z.enum(["block", "search-result", "datastore-root", "collection-item"]);
export type SourceKind = z.infer<typeof SourceKindSchema>;

/** A source, however often it was picked. */
export const SourceInventoryItemSchema = z.object({
  /** `block:<id>` for each block that was found. */
  sourceId: z.string(),
  /** The places of the selectors that picked it. */
  selectorIndexes: z.array(z.int()),
  kind: SourceKindSchema,
  status: SourceStatusSchema,
  blockId: z.int().optional(),
  sourceUid: z.string().optional(),
  /** A text only where it names no datastore. */
  datastoreId: z.union([z.int(), z.string()]).optional(),
  /** Why it is not included. */
  reason: z.string().optional(),
});
export type SourceInventoryItem = z.infer<typeof SourceInventoryItemSchema>;

export const SourceAccountingSchema = z.object({
  /** With those that were picked more than once. */
  selected: z.int(),
  /** The sources, which the counts below add up to. */
  deduped: z.int(),
  included: z.int(),
  denied: z.int(),
  missing: z.int(),
  disabled: z.int(),
  tombstoned: z.int(),
});
export type SourceAccounting = z.infer<typeof SourceAccountingSchema>;

/** The code of a warning: of a file that lies outside of the vault, the package has only the name. */
export const FILE_NOT_READ = "file-not-read";

export const SourceWarningSchema = z.object({
  code: z.string(),
  message: z.string(),
  sourceId: z.string().optional(),
});
export type SourceWarning = z.infer<typeof SourceWarningSchema>;
