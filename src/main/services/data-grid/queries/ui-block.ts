/*
 * Turns rows of `block` into the blocks that the window shows. A row's columns are checked first,
 * then its JSON texts are parsed and names added, and the result is checked against the shared
 * schema. A failure at any of these steps comes back as a value, not as an exception, so a batch
 * keeps its sound rows and reports the others by index.
 */
import { z } from "zod";
import {
  LINK_PREVIEW_STATUSES,
  type UiBlock,
  UiBlockSchema,
} from "../../../../../shared/data-grid/ui-block.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { NameLookupContext } from "./name-lookup-context.ts";
import { toEpochMs } from "./to-epoch-ms.ts";

/** The columns of `block` that `toUiBlock` needs. */
export const UI_BLOCK_COLUMNS = [
  "_id",
  "source_uid",
  "content",
  "property_text",
  "sequence",
  "ctime",
  "mtime",
  "structure_type",
  "is_boundary",
  "is_entry",
  "datastore",
  "container",
  "root_id",
  "annotations_text",
  "annotations_blocks",
  "annotations_marks",
  "metadata",
  "id_path",
];

/**
 * From `date_fields` on, a query may leave the columns out. The link preview ones accept anything,
 * so that an odd value there becomes null or false later instead of costing the whole block.
 */
const StoredBlockSchema = z.object({
  _id: z.int(),
  source_uid: z.string(),
  content: z.string(),
  property_text: z.string(),
  sequence: z.number(),
  ctime: z.number(),
  mtime: z.number(),
  structure_type: z.string(),
  is_boundary: z.number(),
  is_entry: z.number(),
  datastore: z.int(),
  container: z.int().nullable(),
  root_id: z.int().nullable(),
  annotations_text: z.string(),
  annotations_blocks: z.string(),
  annotations_marks: z.string(),
  metadata: z.string().nullable(),
  id_path: z.string(),
  /** Each date of the block by its name, as the text of a JSON object. */
  date_fields: z.string().nullish(),
  bookmark_url: z.unknown().optional(),
  link_preview_status: z.unknown().optional(),
  link_preview_fetched_at: z.unknown().optional(),
  link_preview_expires_at: z.unknown().optional(),
  link_preview_has_image: z.unknown().optional(),
  link_preview_has_favicon: z.unknown().optional(),
});

export type StoredBlock = z.infer<typeof StoredBlockSchema>;

/**
 * The path names a stored column if the first check failed. It is empty if parsing or the last
 * check did, and the message then tells the place.
 */
export interface ConversionIssue {
  readonly path: readonly PropertyKey[];
  readonly message: string;
  readonly code: string;
}

export type UiBlockConversion =
  | { readonly success: true; readonly value: UiBlock }
  | { readonly success: false; readonly message: string; readonly errors: readonly ConversionIssue[] };

/**
 * Each row ends up in just one of the two lists; `index` is its place among the rows given.
 */
export interface UiBlockBatch {
  readonly valid: UiBlock[];
  readonly invalid: { readonly index: number; readonly errors: readonly ConversionIssue[] }[];
}

export function toUiBlock(
  row: unknown,
  datastoreName: string,
  datasourceName: string,
  datasourceId: number,
): UiBlockConversion {
  const stored = StoredBlockSchema.safeParse(row);
  if (!stored.success) {
    const errors = stored.error.issues.map(({ path, message, code }) => ({ path, message, code }));
    return { success: false, message: "Storage validation failed", errors };
  }
  // Damaged JSON throws while the block is built, and a misfit result throws in `checkUiBlock`.
  // Both end here as a single issue.
  try {
    const value = buildUiBlock(stored.data, { datastoreName, datasourceName, datasourceId });
    return { success: true, value: checkUiBlock(value) };
  } catch (error) {
    const message = messageOf(error) || "Transform failed";
    return { success: false, message, errors: [{ path: [], message, code: "custom" }] };
  }
}

export function toUiBlockBatch(rows: readonly unknown[], lookup: NameLookupContext): UiBlockBatch {
  const batch: UiBlockBatch = { valid: [], invalid: [] };
  for (const [index, row] of rows.entries()) {
    // The names are looked up before the row is checked, so this must cope with any value.
    const datastore = datastoreOf(row);
    // An unknown datastore gives 0, under which no datasource is found either, so both names stay
    // empty and the block is still converted.
    const datasourceId = lookup.datasourceIds[datastore] || 0;
    const datastoreName = lookup.datastoreNames[datastore] || "";
    const conversion = toUiBlock(
      row,
      datastoreName,
      lookup.datasourceNames[datasourceId] || "",
      datasourceId,
    );
    if (conversion.success) batch.valid.push(conversion.value);
    else batch.invalid.push({ index, errors: conversion.errors });
  }
  return batch;
}

// Rows are numbered from 1.
function datastoreOf(row: unknown): number {
  // Null can't be destructured, so it is replaced by an empty object; `toUiBlock` then reports the
  // row.
  const { datastore } = (row ?? {}) as { datastore?: unknown };
  return typeof datastore === "number" ? datastore : 0;
}

function buildUiBlock(
  row: StoredBlock,
  names: Pick<UiBlock, "datastoreName" | "datasourceName" | "datasourceId">,
): UiBlock {
  // The casts here and below prove nothing: `checkUiBlock` finds out whether the parsed values
  // have the right shape.
  const dateFields = parseJson(row.date_fields, {}) as Record<string, number>;
  const { startDate, endDate } = dateFields;
  // Spreading 0 or `undefined` adds no property: with a start of 0 and an end of 5000, only
  // `endDate` appears beside `dateFields`.
  return {
    _id: row._id,
    sourceUid: row.source_uid,
    content: row.content,
    sequence: row.sequence,
    createdTime: new Date(row.ctime),
    editedTime: new Date(row.mtime),
    datastoreId: row.datastore,
    ...names,
    rootId: row.root_id,
    container: row.container,
    idPath: parseJson(row.id_path, []) as string[],
    isBoundary: row.is_boundary !== 0,
    isEntry: row.is_entry !== 0,
    offsetContent: {
      text: row.annotations_text,
      blocks: parseJson(row.annotations_blocks, []) as unknown[],
      marks: parseJson(row.annotations_marks, []) as unknown[],
    },
    metadata: parseJson(row.metadata, {}) as Record<string, unknown>,
    dateFields,
    ...(startDate && { startDate }),
    ...(endDate && { endDate }),
    bookmarkUrl: typeof row.bookmark_url === "string" ? row.bookmark_url : null,
    linkPreviewStatus: toLinkPreviewStatus(row.link_preview_status),
    linkPreviewFetchedAt: toInstant(row.link_preview_fetched_at),
    linkPreviewExpiresAt: toInstant(row.link_preview_expires_at),
    linkPreviewHasImage: Boolean(row.link_preview_has_image),
    linkPreviewHasFavicon: Boolean(row.link_preview_has_favicon),
  };
}

function checkUiBlock(value: UiBlock): UiBlock {
  const checked = UiBlockSchema.safeParse(value);
  // Hands on what the schema returns, not the value that went in.
  if (checked.success) return checked.data;
  // A path of "idPath" and 0 reads as "idPath.0", followed by what is wrong there.
  const issues = checked.error.issues.map(({ path, message }) => `${path.join(".")}: ${message}`);
  throw new Error(`Transform output validation failed: ${issues.join("; ")}`);
}

export function toLinkPreviewStatus(value: unknown): UiBlock["linkPreviewStatus"] {
  // Compares strictly, so a text outside the list or a value of another type gives null.
  return LINK_PREVIEW_STATUSES.find((status) => status === value) ?? null;
}

export function toInstant(value: unknown): Date | null {
  const time = toEpochMs(value);
  // Compared with null, since 0 is a valid time: the start of 1970.
  return time === null ? null : new Date(time);
}

function parseJson(text: string | null | undefined, whenEmpty: unknown): unknown {
  // Null, `undefined` and an empty text all count as empty. Other text that isn't JSON throws,
  // which `toUiBlock` catches.
  return text ? JSON.parse(text) : whenEmpty;
}
