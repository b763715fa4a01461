import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import {
  DEFAULT_LINK_PREVIEW_POLICY,
  type LinkPreviewFetchPolicy,
} from "../policy/link-preview-fetch-policy.ts";
import { normalizePreviewUrl } from "../policy/normalize-preview-url.ts";
import { type ResolveAddresses, resolveAllowedAddresses } from "../policy/resolve-allowed-addresses.ts";
import type { PageReading, PageToRead } from "./read-page.ts";
import { readPageInThread } from "./read-page-in-thread.ts";

export interface PageToParse
  extends Pick<LinkPreview, "id" | "sourceUrl" | "finalUrl" | "fetchedAt" | "expiresAt"> {
  readonly html: string;
  readonly includeRawMetadata?: boolean | undefined;
  readonly policy?: LinkPreviewFetchPolicy;
  readonly resolveAddresses?: ResolveAddresses;
}

/** Changes with what a preview holds of a page. */
export const PARSER_VERSION = "1";
/** A page may name hosts that nobody can find. */
const LONGEST_LOOKUPS_MS = 1_500;

/** Makes the preview of a page that was fetched. */
export class LinkPreviewParser {
  readonly #readPage: (page: PageToRead) => Promise<PageReading>;

  constructor(readPage = readPageInThread) {
    this.#readPage = readPage;
  }

  async parse({
    html,
    includeRawMetadata,
    policy,
    resolveAddresses,
    ...source
  }: PageToParse): Promise<LinkPreview> {
    const { canonicalCandidates, extractionMethod, ...facts } = await this.#readPage({
      html,
      includeRawMetadata,
      url: source.finalUrl,
    });
    const canonicalUrl = await findAllowedUrl(canonicalCandidates, policy, resolveAddresses);
    return {
      ...source,
      ...facts,
      canonicalUrl: canonicalUrl ?? source.finalUrl,
      status: "ready",
      provenance: { extractionMethod, parserVersion: PARSER_VERSION },
    };
  }
}

/** The first one that may be fetched itself: a page must not name an address in the user's own network. */
async function findAllowedUrl(
  candidates: readonly string[],
  policy = DEFAULT_LINK_PREVIEW_POLICY,
  resolveAddresses?: ResolveAddresses,
): Promise<string | undefined> {
  const signal = AbortSignal.timeout(LONGEST_LOOKUPS_MS);
  for (const candidate of new Set(candidates)) {
    if (signal.aborted) break;
    try {
      const url = normalizePreviewUrl(candidate, policy);
      await rejectOnAbort(signal, () => resolveAllowedAddresses(url, policy, resolveAddresses));
      return url.href;
    } catch {
      // The page has others, or is known by where it was found.
    }
  }
  return undefined;
}
