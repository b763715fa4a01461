import type { UiBlock } from "../../../../../shared/data-grid/ui-block.ts";
import { parseRecord } from "../../../../../shared/values.ts";
import type { QueryConnection } from "../../../database/connection/query-connection.ts";
import { toInstant, toLinkPreviewStatus } from "./ui-block.ts";

type LinkPreviewFields = Pick<
  UiBlock,
  | "bookmarkUrl"
  | "linkPreviewStatus"
  | "linkPreviewFetchedAt"
  | "linkPreviewExpiresAt"
  | "linkPreviewHasImage"
  | "linkPreviewHasFavicon"
>;

export interface StoredPreview {
  readonly source_url: string;
  readonly normalized_url: string;
  readonly status: string;
  readonly fetched_at: string;
  readonly expires_at: string | null;
  readonly image_resource_sha256: string | null;
  readonly favicon_resource_sha256: string | null;
}

/** Gives each bookmark its address and what the newest preview of that address says. */
export function withLinkPreviews(db: QueryConnection, blocks: readonly UiBlock[]): UiBlock[] {
  const urls = blocks.map(({ metadata }) => extractBookmarkUrl(metadata));
  const previews = loadPreviews(db, [...new Set(urls.filter((url) => url !== null))]);
  return blocks.map((block, index) => {
    const url = urls[index] ?? null;
    return { ...block, ...toFields(url, url === null ? undefined : previews.get(url)) };
  });
}

function toFields(bookmarkUrl: string | null, preview: StoredPreview | undefined): LinkPreviewFields {
  return {
    bookmarkUrl,
    linkPreviewStatus: toLinkPreviewStatus(preview?.status),
    linkPreviewFetchedAt: toInstant(preview?.fetched_at),
    linkPreviewExpiresAt: toInstant(preview?.expires_at),
    linkPreviewHasImage: Boolean(preview?.image_resource_sha256),
    linkPreviewHasFavicon: Boolean(preview?.favicon_resource_sha256),
  };
}

export function loadPreviews(db: QueryConnection, urls: readonly string[]): Map<string, StoredPreview> {
  if (urls.length === 0) return new Map();
  const oldestFirst = db.all<StoredPreview>(
    `SELECT source_url, normalized_url, status, fetched_at, expires_at, image_resource_sha256,
       favicon_resource_sha256
     FROM link_preview
     WHERE source_url IN (SELECT value FROM json_each(@urls))
       OR normalized_url IN (SELECT value FROM json_each(@urls))
     ORDER BY updated_at`,
    { urls: JSON.stringify(urls) },
  );
  return new Map(
    oldestFirst.flatMap((preview) => [
      [preview.normalized_url, preview],
      [preview.source_url, preview],
    ]),
  );
}

/** The metadata is a record or its JSON text. */
export function extractBookmarkUrl(metadata: unknown): string | null {
  const record = typeof metadata === "string" ? parseRecord(metadata) : metadata;
  const { entity, original, shape } = fieldsOf(record);
  const { type, subtype, properties } = fieldsOf(entity);
  const isBookmarkEntity =
    trimmedTextOf(type) === "Bookmark" && ["", "chromium"].includes(trimmedTextOf(subtype));
  const isBookmarkItem =
    Array.isArray(shape) && ["list", "item", "bookmark"].every((part, index) => shape[index] === part);
  if (!isBookmarkEntity && !isBookmarkItem) return null;
  const url = URL.parse(trimmedTextOf(fieldsOf(properties).url) || trimmedTextOf(fieldsOf(original).url));
  return url && /^https?:$/.test(url.protocol) ? url.href : null;
}

function fieldsOf(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : {};
}

function trimmedTextOf(value: unknown): string {
  return typeof value === "string" ? value.trim() : "";
}
