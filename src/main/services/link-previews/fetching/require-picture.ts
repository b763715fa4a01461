import { LinkPreviewError } from "../policy/link-preview-error.ts";

/** A picture of a few kilobytes can be so large that the window has no room to draw it. */
const MOST_PIXELS = 50_000_000;

/** Fails for what a site only calls a picture. */
export async function requirePicture(bytes: Uint8Array, url: string): Promise<void> {
  const { imageSize } = await import("image-size");
  try {
    const { width, height } = imageSize(bytes);
    if (width * height <= MOST_PIXELS) return;
  } catch (cause) {
    throw new LinkPreviewError("The file is no picture", "RESOURCE_FAILED", { url, cause });
  }
  throw new LinkPreviewError("The picture has too many pixels", "RESOURCE_FAILED", { url });
}
