import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";

/** Keeps previews by their ids. */
export interface LinkPreviewCacheAdapter {
  /** Nothing when the preview has expired by `now`. */
  get(id: string, now?: Date): Promise<LinkPreview | undefined>;
  set(preview: LinkPreview): Promise<void>;
  clear?(): Promise<void>;
}

/** What has no date to expire at never does. */
export function isExpired(expiresAt: string | null | undefined, now: Date): boolean {
  return expiresAt !== null && expiresAt !== undefined && Date.parse(expiresAt) <= now.getTime();
}
