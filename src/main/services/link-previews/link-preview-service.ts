import type {
  LinkPreview,
  LinkPreviewFavicon,
  LinkPreviewImage,
} from "../../../../shared/link-previews/link-preview.ts";
import type { NamedLogger } from "../../core/logging/named-logger.ts";
import { OTelLoggerFactory } from "../../core/logging/otel-logger-factory.ts";
import { mapConcurrently } from "../../libs/map-concurrently.ts";
import { maskSecrets } from "../../libs/mask-secrets.ts";
import { messageOf } from "../../libs/message-of.ts";
import { type Result, tryCatchResult } from "../../libs/result.ts";
import { LinkPreviewFetcher } from "./fetching/link-preview-fetcher.ts";
import { requirePicture } from "./fetching/require-picture.ts";
import { linkPreviewId } from "./link-preview-id.ts";
import { LinkPreviewParser, PARSER_VERSION } from "./parsing/link-preview-parser.ts";
import { LinkPreviewError } from "./policy/link-preview-error.ts";
import {
  DEFAULT_LINK_PREVIEW_POLICY,
  type LinkPreviewFetchPolicy,
  mergePolicies,
} from "./policy/link-preview-fetch-policy.ts";
import { normalizePreviewUrl } from "./policy/normalize-preview-url.ts";
import { InMemoryLinkPreviewCache } from "./stores/in-memory-link-preview-cache.ts";
import { isExpired, type LinkPreviewCacheAdapter } from "./stores/link-preview-cache-adapter.ts";
import type { LinkPreviewResourceStore, StoredPicture } from "./stores/link-preview-resource-store.ts";

export interface LinkPreviewServiceParts {
  readonly logger?: NamedLogger;
  readonly fetcher?: LinkPreviewFetcher;
  readonly parser?: Pick<LinkPreviewParser, "parse">;
  readonly cache?: LinkPreviewCacheAdapter;
  /** Without it, no pictures are fetched. */
  readonly resourceStore?: Pick<LinkPreviewResourceStore, "putImage">;
  readonly policy?: Partial<LinkPreviewFetchPolicy>;
}

export interface GenerateOptions {
  /** Fetches the page even when there is a preview already. */
  readonly refresh?: boolean | undefined;
  readonly includeRawMetadata?: boolean | undefined;
  readonly downloadImages?: boolean | undefined;
  readonly now?: Date;
  readonly policy?: Partial<LinkPreviewFetchPolicy>;
}

interface FailedSource {
  readonly sourceUrl: string;
  readonly fallbackUrl: string;
  readonly id?: string;
  readonly now: Date;
  readonly policy: LinkPreviewFetchPolicy;
}

interface PageToFetch {
  readonly id: string;
  readonly sourceUrl: string;
  /** Normalised. */
  readonly url: string;
  readonly now: Date;
  readonly policy: LinkPreviewFetchPolicy;
}

const MOST_AT_ONCE = 10;
const EVEN_IF_EXPIRED = new Date(0);

/** Makes previews of web pages. That there is none of a page is an answer, too, and is kept for a while. */
export class LinkPreviewService {
  readonly #logger: NamedLogger;
  readonly #fetcher: LinkPreviewFetcher;
  readonly #parser: Pick<LinkPreviewParser, "parse">;
  readonly #cache: LinkPreviewCacheAdapter;
  readonly #resourceStore: Pick<LinkPreviewResourceStore, "putImage"> | undefined;
  readonly #basePolicy: LinkPreviewFetchPolicy;

  constructor(parts: LinkPreviewServiceParts = {}) {
    this.#logger = parts.logger ?? OTelLoggerFactory.getLogger("kestrune.services.link-preview");
    this.#fetcher = parts.fetcher ?? new LinkPreviewFetcher();
    this.#parser = parts.parser ?? new LinkPreviewParser();
    this.#cache = parts.cache ?? new InMemoryLinkPreviewCache();
    this.#resourceStore = parts.resourceStore;
    this.#basePolicy = mergePolicies(DEFAULT_LINK_PREVIEW_POLICY, parts.policy);
  }

  async generate(sourceUrl: string, options: GenerateOptions = {}): Promise<LinkPreview> {
    const policy = mergePolicies(this.#basePolicy, options.policy);
    const now = options.now ?? new Date();
    let url: string;
    try {
      url = normalizePreviewUrl(sourceUrl, policy).href;
    } catch (error) {
      return this.#keep(this.failurePreview(error, { sourceUrl, fallbackUrl: sourceUrl, now, policy }));
    }
    const id = linkPreviewId(url);
    const earlier = await this.#cache.get(id, EVEN_IF_EXPIRED);
    if (earlier && !options.refresh && !isExpired(earlier.expiresAt, now)) return earlier;
    const preview = await this.#makePreview({ id, sourceUrl, url, now, policy }, options);
    const { status, errorCode } = preview;
    const isKnown = earlier?.status === "ready" || earlier?.title !== undefined;
    if (status === "ready" || !isKnown) return this.#keep(withEarlierPictures(preview, earlier));
    // What is known of the page stays. That it is gone lasts, while any other failure is told by the answer alone.
    const isGone = status === "not_found";
    const { expiresAt } = datesFrom(now, policy.cacheSuccessTtlMs);
    const kept = await this.#keep({ ...earlier, expiresAt, ...(isGone && { status, errorCode }) });
    return { ...kept, status, errorCode };
  }

  fetch(sourceUrl: string, options?: GenerateOptions): Promise<Result<LinkPreview>> {
    return tryCatchResult(() => this.generate(sourceUrl, options));
  }

  /** The previews by their addresses. */
  async fetchBatch(
    urls: readonly string[],
    maxConcurrent = 3,
    options?: GenerateOptions,
  ): Promise<Result<Map<string, LinkPreview>>> {
    return tryCatchResult(async () => {
      if (!(maxConcurrent >= 1 && maxConcurrent <= MOST_AT_ONCE)) {
        throw new Error(`maxConcurrent must be between 1 and ${MOST_AT_ONCE}`);
      }
      const distinct = [...new Set(urls)].filter((url) => url !== "");
      const previews = await mapConcurrently(
        distinct,
        maxConcurrent,
        async (url) => [url, await this.generate(url, options)] as const,
      );
      return new Map(previews);
    });
  }

  async clearCache(): Promise<void> {
    await this.#cache.clear?.();
  }

  /** The picture with its copy in the vault, or as it was when there can't be one. */
  async storeImage(image: LinkPreviewImage, policy: LinkPreviewFetchPolicy): Promise<LinkPreviewImage> {
    const stored = await this.#store(image.sourceUrl, policy, "image");
    return stored ? { ...image, ...stored } : image;
  }

  async storeFavicon(
    favicon: LinkPreviewFavicon,
    policy: LinkPreviewFetchPolicy,
  ): Promise<LinkPreviewFavicon> {
    const stored = await this.#store(favicon.sourceUrl, policy, "favicon");
    return stored ? { ...favicon, localUri: stored.localUri, sha256: stored.sha256 } : favicon;
  }

  failurePreview(error: unknown, { sourceUrl, fallbackUrl, id, now, policy }: FailedSource): LinkPreview {
    const { url, status, code } =
      error instanceof LinkPreviewError
        ? error
        : new LinkPreviewError("Link preview generation failed", "PARSER_FAILED", { cause: error });
    return {
      id: id ?? linkPreviewId(sourceUrl),
      sourceUrl,
      finalUrl: url ?? fallbackUrl,
      ...datesFrom(now, policy.cacheFailureTtlMs),
      status,
      errorCode: code,
      provenance: { extractionMethod: "fallback", parserVersion: PARSER_VERSION },
    };
  }

  async #makePreview(page: PageToFetch, options: GenerateOptions): Promise<LinkPreview> {
    const { id, sourceUrl, url, now, policy } = page;
    try {
      const preview = await this.#readPage(page, options);
      return options.downloadImages ? await this.#storePictures(preview, policy) : preview;
    } catch (error) {
      const failure = this.failurePreview(error, { sourceUrl, fallbackUrl: url, id, now, policy });
      const { errorCode, status } = failure;
      const address = maskSecrets(sourceUrl);
      this.#logger.debug("Link preview generation failed", { sourceUrl: address, errorCode, status });
      return failure;
    }
  }

  async #readPage(
    { id, sourceUrl, url, now, policy }: PageToFetch,
    { includeRawMetadata }: GenerateOptions,
  ): Promise<LinkPreview> {
    const { finalUrl, html } = await this.#fetcher.fetchHtml(url, policy);
    return this.#parser.parse({
      id,
      sourceUrl,
      finalUrl,
      html,
      includeRawMetadata,
      policy,
      ...datesFrom(now, policy.cacheSuccessTtlMs),
      resolveAddresses: (host) => this.#fetcher.resolveHostAddresses(host),
    });
  }

  async #storePictures(preview: LinkPreview, policy: LinkPreviewFetchPolicy): Promise<LinkPreview> {
    const [image, favicon] = await Promise.all([
      preview.image && this.storeImage(preview.image, policy),
      preview.favicon && this.storeFavicon(preview.favicon, policy),
    ]);
    return { ...preview, image, favicon };
  }

  async #store(
    sourceUrl: string,
    policy: LinkPreviewFetchPolicy,
    kind: "image" | "favicon",
  ): Promise<StoredPicture | undefined> {
    if (!this.#resourceStore) return undefined;
    try {
      const { bytes, contentType } = await this.#fetcher.fetchImage(sourceUrl, policy);
      await requirePicture(bytes, sourceUrl);
      return await this.#resourceStore.putImage({ sourceUrl, bytes, mimeType: contentType });
    } catch (error) {
      // The messages of refusals name hosts, which a log that is handed on must not tell.
      const reason = error instanceof LinkPreviewError ? error.code : messageOf(error);
      this.#logger.warn(`Failed to store link preview ${kind}`, {
        sourceUrl: maskSecrets(sourceUrl),
        error: reason,
      });
      return undefined;
    }
  }

  async #keep(preview: LinkPreview): Promise<LinkPreview> {
    await this.#cache.set(preview);
    return preview;
  }
}

/** Only a page that could be read can say that it has no picture any more. Otherwise the one in the vault stays. */
function withEarlierPictures(preview: LinkPreview, earlier: LinkPreview | undefined): LinkPreview {
  const isRead = preview.status === "ready";
  const choose = <Picture extends LinkPreviewImage | LinkPreviewFavicon>(now?: Picture, before?: Picture) =>
    before?.sha256 && !now?.sha256 && (now || !isRead) ? before : now;
  const image = choose(preview.image, earlier?.image);
  const favicon = choose(preview.favicon, earlier?.favicon);
  return { ...preview, ...(image && { image }), ...(favicon && { favicon }) };
}

function datesFrom(now: Date, lifetimeMs: number): Pick<LinkPreview, "fetchedAt" | "expiresAt"> {
  return { fetchedAt: now.toISOString(), expiresAt: new Date(now.getTime() + lifetimeMs).toISOString() };
}
