import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";
import { isExpired, type LinkPreviewCacheAdapter } from "./link-preview-cache-adapter.ts";

export class InMemoryLinkPreviewCache implements LinkPreviewCacheAdapter {
  readonly #previews = new Map<string, LinkPreview>();

  async get(id: string, now = new Date()): Promise<LinkPreview | undefined> {
    const preview = this.#previews.get(id);
    if (!isExpired(preview?.expiresAt, now)) return preview;
    this.#previews.delete(id);
    return undefined;
  }

  async set(preview: LinkPreview): Promise<void> {
    this.#previews.set(preview.id, { ...preview });
  }

  async clear(): Promise<void> {
    this.#previews.clear();
  }
}
