/*
 * Fetches a page or picture over HTTP within the limits of a policy. fetchHtml and fetchImage
 * differ in the types and sizes they accept and share fetchBytes, which sets one time limit for
 * the whole job and turns failures into LinkPreviewError. Inside it, #follow goes from redirect to
 * redirect: it normalises the address, resolves the host, sends the request and either reads the
 * answer or takes the next address from it. The order matters, since the request goes out only
 * with the addresses that were just approved.
 */
import { MIMEType } from "whatwg-mimetype";
import { decodePage } from "../../../libs/decode-page.ts";
import { rejectOnAbort } from "../../../libs/reject-on-abort.ts";
import { LinkPreviewError } from "../policy/link-preview-error.ts";
import type { LinkPreviewFetchPolicy } from "../policy/link-preview-fetch-policy.ts";
import { normalizePreviewUrl } from "../policy/normalize-preview-url.ts";
import {
  lookUpAddresses,
  type ResolveAddresses,
  resolveAllowedAddresses,
} from "../policy/resolve-allowed-addresses.ts";
import { buildPreviewRequestHeaders } from "./build-preview-request-headers.ts";
import { findImageExtension, toMediaType } from "./preview-image-types.ts";
import type { PreviewRequest, PreviewResponse, SendPreviewRequest } from "./preview-request.ts";
import { contentTooLarge, readBodyWithLimit } from "./read-body-with-limit.ts";
import { requestPinnedAddress } from "./request-pinned-address.ts";

export interface LinkPreviewFetcherParts {
  readonly resolveAddresses?: ResolveAddresses;
  readonly request?: SendPreviewRequest;
  readonly fetch?: typeof globalThis.fetch;
  /** Hears of each request before it is sent. */
  readonly onRequest?: (url: URL) => void;
}

interface FetchOptions {
  readonly accept: string;
  readonly maxBytes: number;
  /**
   * Asked only when the server names a type; an answer without one is read anyway.
   */
  readonly acceptsType: (mediaType: string) => boolean;
}

interface FetchedSource {
  /** What answered, after all redirects. */
  readonly finalUrl: string;
  readonly status: number;
  readonly contentType: string | undefined;
  /**
   * The length that the server declares if it is above zero, otherwise the number of bytes read.
   * For a packed body the two can differ.
   */
  readonly contentLength: number;
}

export interface FetchedBytes extends FetchedSource {
  /** The encoding that the server declares. */
  readonly charset: string | undefined;
  readonly bytes: Uint8Array;
}

export interface FetchedPage extends FetchedSource {
  readonly html: string;
}

const PAGE_TYPES: readonly string[] = ["text/html", "application/xhtml+xml"];
const REDIRECTS: readonly number[] = [301, 302, 303, 307, 308];

/**
 * Fetches pages and pictures that untrusted texts name. Each address, be it the first or that of a redirect, has to
 * pass the policy before anything is sent to it.
 */
export class LinkPreviewFetcher {
  readonly resolveAddresses: ResolveAddresses;
  readonly requestImpl: SendPreviewRequest;
  readonly #onRequest: ((url: URL) => void) | undefined;

  constructor({
    resolveAddresses = lookUpAddresses,
    request,
    fetch,
    onRequest,
  }: LinkPreviewFetcherParts = {}) {
    this.#onRequest = onRequest;
    this.resolveAddresses = resolveAddresses;
    // A given request function wins over a given fetch. With neither, requests go straight to the
    // approved addresses.
    this.requestImpl = request ?? (fetch ? sendThrough(fetch) : requestApprovedAddresses);
  }

  resolveHostAddresses(host: string): Promise<readonly string[]> {
    return this.resolveAddresses(host);
  }

  async fetchHtml(sourceUrl: string, policy: LinkPreviewFetchPolicy): Promise<FetchedPage> {
    const { bytes, charset, ...source } = await this.fetchBytes(sourceUrl, policy, {
      accept: "text/html,application/xhtml+xml;q=0.9,*/*;q=0.1",
      maxBytes: policy.maxHtmlBytes,
      // The Accept header lets a server send other types at low priority, but only these two are
      // read.
      acceptsType: (type) => PAGE_TYPES.includes(type),
    });
    return { ...source, html: decodePage(bytes, charset) };
  }

  fetchImage(sourceUrl: string, policy: LinkPreviewFetchPolicy): Promise<FetchedBytes> {
    return this.fetchBytes(sourceUrl, policy, {
      accept: "image/avif,image/webp,image/png,image/jpeg,image/*;q=0.8",
      maxBytes: policy.maxImageBytes,
      acceptsType: (type) => findImageExtension(type) !== undefined,
    });
  }

  /**
   * The time limit spans lookups, all redirects and the reading of the body; it doesn't start
   * again with each request.
   */
  async fetchBytes(
    sourceUrl: string,
    policy: LinkPreviewFetchPolicy,
    options: FetchOptions,
  ): Promise<FetchedBytes> {
    const end = new AbortController();
    const timer = setTimeout(() => end.abort(), policy.timeoutMs);
    try {
      // A name that is being looked up doesn't hear the signal.
      return await rejectOnAbort(end.signal, () => this.#follow(sourceUrl, policy, options, end.signal));
    } catch (error) {
      // This runs before the finally block aborts the signal, so a signal that is aborted here
      // means that the time ran out.
      throw toFetchError(error, sourceUrl, end.signal.aborted ? policy.timeoutMs : undefined);
    } finally {
      clearTimeout(timer);
      // Closes the connections whose answers nobody has read to their end.
      end.abort();
    }
  }

  async #follow(
    sourceUrl: string,
    policy: LinkPreviewFetchPolicy,
    options: FetchOptions,
    signal: AbortSignal,
  ): Promise<FetchedBytes> {
    const first = normalizePreviewUrl(sourceUrl, policy);
    let url = first;
    // Counts requests, of which there may be one more than redirects: with maxRedirects 2, hops 0,
    // 1 and 2 are sent, and a redirect in answer to hop 2 is refused.
    for (let hop = 0; hop <= policy.maxRedirects; hop += 1) {
      const addresses = await resolveAllowedAddresses(url, policy, this.resolveAddresses);
      // If the time ran out during the lookup, the caller has its error already, but this loop
      // still runs. It must stop here, before it reports and sends another request.
      signal.throwIfAborted();
      // What proves who one is to a site is not meant for another.
      const secrets = url.origin === first.origin ? {} : { sendCookies: false, sendAuthHeaders: false };
      // The comparison is with the first address, not the one before. An origin includes scheme
      // and port, so even a move from http to https on the same host withholds cookies and
      // authorization. On the first origin the policy's own switches hold.
      const headers = buildPreviewRequestHeaders({ ...policy, ...secrets }, options.accept);
      this.#onRequest?.(url);
      const response = await this.requestImpl({ url, headers, signal, addresses });
      if (!REDIRECTS.includes(response.status)) return readResponse(response, url.href, options);
      url = findRedirectTarget(response, url, policy, hop);
    }
    // With a whole maxRedirects of zero or more, findRedirectTarget throws before the loop can run
    // out.
    throw tooManyRedirects(url.href);
  }
}

const requestApprovedAddresses: SendPreviewRequest = async (request) => {
  // Stays the error only if the list of addresses is empty.
  let failure: unknown = new Error("No address was approved");
  for (const address of request.addresses) {
    try {
      return await requestPinnedAddress(request, address);
    } catch (error) {
      // Once the signal is aborted, the other addresses would fail as well, so the loop ends
      // instead of trying them.
      request.signal.throwIfAborted();
      failure = error;
    }
  }
  throw failure;
};

function sendThrough(fetch: typeof globalThis.fetch): SendPreviewRequest {
  // Left to itself, fetch would follow redirects on its own, and their targets would not pass
  // through the policy.
  return ({ url, headers, signal }: PreviewRequest) => fetch(url, { headers, signal, redirect: "manual" });
}

function findRedirectTarget(
  { status, headers }: PreviewResponse,
  from: URL,
  policy: LinkPreviewFetchPolicy,
  hop: number,
): URL {
  const location = headers.get("location");
  if (!location) {
    const message = "Redirect response did not include Location";
    throw new LinkPreviewError(message, "FETCH_FAILED", { url: from.href, httpStatus: status });
  }
  // Checked after Location, so a last redirect without a target is reported as FETCH_FAILED and
  // not as one too many.
  if (hop === policy.maxRedirects) throw tooManyRedirects(from.href, status);
  // Location may be relative: "further/page" sent by /moved leads to /further/page. The result is
  // normalised under the policy like the first address, which is where a file: target is refused.
  return normalizePreviewUrl(new URL(location, from).href, policy);
}

async function readResponse(
  response: PreviewResponse,
  url: string,
  { maxBytes, acceptsType }: FetchOptions,
): Promise<FetchedBytes> {
  const { status, ok, headers } = response;
  if (!ok) {
    const code = status === 404 || status === 410 ? "HTTP_NOT_FOUND" : "HTTP_ERROR";
    throw new LinkPreviewError(`URL returned HTTP ${status}`, code, { url, httpStatus: status });
  }
  const declaredType = headers.get("content-type");
  const contentType = toMediaType(declaredType);
  if (contentType !== undefined && !acceptsType(contentType)) {
    const message = `Unsupported content type: ${contentType}`;
    throw new LinkPreviewError(message, "UNSUPPORTED_CONTENT_TYPE", { url });
  }
  const declaredLength = Number.parseInt(headers.get("content-length") ?? "", 10);
  // Without a usable header the length is NaN, the comparison is false, and the limit is left to
  // the reading of the body.
  if (declaredLength > maxBytes) throw contentTooLarge(maxBytes, url);
  const bytes = await readBodyWithLimit(response, maxBytes, url);
  // Read from the raw header, because toMediaType has dropped the parameters.
  const charset = MIMEType.parse(declaredType ?? "")?.parameters.get("charset");
  const contentLength = declaredLength > 0 ? declaredLength : bytes.length;
  return { finalUrl: url, status, contentType, contentLength, charset, bytes };
}

function tooManyRedirects(url: string, httpStatus?: number): LinkPreviewError {
  const message = "Too many redirects while fetching link preview";
  return new LinkPreviewError(message, "TOO_MANY_REDIRECTS", {
    url,
    ...(httpStatus !== undefined && { httpStatus }),
  });
}

/**
 * Errors that already carry a code pass unchanged, even if the time has run out meanwhile. Others
 * become TIMEOUT if a limit is given and FETCH_FAILED if not.
 */
function toFetchError(cause: unknown, url: string, elapsedMs: number | undefined): LinkPreviewError {
  if (cause instanceof LinkPreviewError) return cause;
  if (elapsedMs === undefined) {
    return new LinkPreviewError("Failed to fetch link preview source", "FETCH_FAILED", { url, cause });
  }
  return new LinkPreviewError(`Request timed out after ${elapsedMs}ms`, "TIMEOUT", { url, cause });
}
