/*
 * Adds bookmark address and preview columns to rows that are already loaded. Addresses are read
 * from the rows' metadata, looked up together in one call and joined back by position, so the
 * result keeps the number and order of the input rows. When the lookup throws, the error is logged
 * and the rows go out as if no preview were stored.
 */
import type { TreeRow } from "../../../../../shared/data-grid/document-page.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { extractBookmarkUrl, loadPreviews, type StoredPreview } from "./link-preview-fields.ts";

export type LinkPreviewColumns = Pick<
  TreeRow,
  | "bookmark_url"
  | "link_preview_status"
  | "link_preview_fetched_at"
  | "link_preview_expires_at"
  | "link_preview_has_image"
  | "link_preview_has_favicon"
>;

const logger = OTelLoggerFactory.getLogger("kestrune.services.datagrid-query");

/** Gives each bookmark its address and what the newest preview of that address says. */
export function attachLinkPreviewColumns<Row extends { readonly metadata: string | null }>(
  db: QueryConnection,
  rows: readonly Row[],
): (Row & LinkPreviewColumns)[] {
  const urls = rows.map(({ metadata }) => extractBookmarkUrl(metadata));
  // Nulls and repeats are dropped for the lookup alone. `urls` keeps its gaps, because its index
  // is what ties an address to its row.
  const previews = findPreviews(db, [...new Set(urls.filter((url) => url !== null))]);
  return rows.map((row, index) => {
    const url = urls[index] ?? null;
    return { ...row, ...toColumns(url, url === null ? undefined : previews.get(url)) };
  });
}

/** A document can be read without its previews. */
function findPreviews(db: QueryConnection, urls: readonly string[]): Map<string, StoredPreview> {
  try {
    return loadPreviews(db, urls);
  } catch (error) {
    logger.warn("The bookmarks of a document are shown without their previews", { error });
    return new Map();
  }
}

function toColumns(url: string | null, preview: StoredPreview | undefined): LinkPreviewColumns {
  // Without a preview the status and times are null and both flags are 0, so a row has the same
  // columns in either case.
  return {
    bookmark_url: url,
    link_preview_status: preview?.status ?? null,
    link_preview_fetched_at: preview?.fetched_at ?? null,
    link_preview_expires_at: preview?.expires_at ?? null,
    link_preview_has_image: preview?.image_resource_sha256 ? 1 : 0,
    link_preview_has_favicon: preview?.favicon_resource_sha256 ? 1 : 0,
  };
}
