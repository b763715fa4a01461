import { LinkPreviewError } from "./link-preview-error.ts";
import type { LinkPreviewFetchPolicy } from "./link-preview-fetch-policy.ts";

const SCHEME = /^[a-z][a-z\d+.-]*:/i;

/** The address that somebody typed or a page names, in the one form that it is fetched and known by. */
export function normalizePreviewUrl(input: string, policy: LinkPreviewFetchPolicy): URL {
  const text = input.trim();
  if (!text) throw new LinkPreviewError("URL cannot be empty", "INVALID_URL");
  const url = parse(SCHEME.test(text) ? text : `${policy.preferHttps ? "https" : "http"}://${text}`);
  const { href, protocol } = url;
  if (!policy.allowedProtocols.includes(protocol)) {
    throw new LinkPreviewError(`Unsupported URL protocol: ${protocol}`, "UNSUPPORTED_PROTOCOL", {
      url: href,
    });
  }
  if (url.username || url.password) {
    const message = "URLs with embedded credentials are not allowed";
    throw new LinkPreviewError(message, "EMBEDDED_CREDENTIALS", { url: href });
  }
  url.hash = "";
  return url;
}

function parse(text: string): URL {
  try {
    return new URL(text);
  } catch (cause) {
    throw new LinkPreviewError("Invalid URL", "INVALID_URL", { cause });
  }
}
