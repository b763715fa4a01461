/*
 * Flattens a link preview into the answer the window reads: one that isn't ready becomes nothing
 * but an error, while a ready one has most of its gaps filled with empty texts and lists.
 */
import type { LegacyLinkPreviewResponse } from "../../../../../shared/channels/external-services.ts";
import type { LinkPreview } from "../../../../../shared/link-previews/link-preview.ts";

/** Gives a preview the form in which the window has always got it. */
export function toLegacyLinkPreviewResponse(preview: LinkPreview): LegacyLinkPreviewResponse {
  const { status, errorCode, image, favicon } = preview;
  // An empty error code counts as none and gives way to the status.
  if (status !== "ready") return { error: errorCode || status };
  return {
    url: preview.canonicalUrl || preview.finalUrl || "",
    title: preview.title ?? "",
    description: preview.description ?? "",
    images: image?.localUri ? [image.localUri] : [],
    videos: [],
    contentType: image?.mimeType ?? undefined,
    favicons: favicon?.localUri ? [favicon.localUri] : [],
    siteName: preview.siteName,
  };
}
