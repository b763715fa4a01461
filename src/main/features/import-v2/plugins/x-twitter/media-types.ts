/** What X calls the kinds of media. */
export type XMediaType = "photo" | "video" | "animated_gif" | "unknown";

/**
 * Keys are lower case and have no dot. "JPG" is found as `jpg`, while ".jpg" finds nothing and
 * gets the fallbacks of the two getters.
 */
const TYPES: Readonly<Record<string, readonly [mimeType: string, mediaType: XMediaType]>> = {
  jpg: ["image/jpeg", "photo"],
  jpeg: ["image/jpeg", "photo"],
  png: ["image/png", "photo"],
  webp: ["image/webp", "photo"],
  gif: ["image/gif", "animated_gif"],
  mp4: ["video/mp4", "video"],
  mov: ["video/quicktime", "video"],
};

const typesOf = (extension: string) => {
  const key = extension.toLowerCase();
  // Only own keys count, so that an extension such as "constructor" isn't looked up on
  // Object.prototype.
  return Object.hasOwn(TYPES, key) ? TYPES[key] : undefined;
};

export const getMimeType = (extension: string): string =>
  typesOf(extension)?.[0] ?? "application/octet-stream";

export const getMediaType = (extension: string): XMediaType => typesOf(extension)?.[1] ?? "unknown";
