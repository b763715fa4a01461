import { MIMEType } from "whatwg-mimetype";

/**
 * The pictures that previews keep, with the extensions of their files. Drawings that can hold programs are not among
 * them.
 */
const EXTENSIONS: ReadonlyMap<string, string> = new Map([
  ["image/jpeg", "jpg"],
  ["image/jpg", "jpg"],
  ["image/png", "png"],
  ["image/gif", "gif"],
  ["image/webp", "webp"],
  ["image/avif", "avif"],
  ["image/bmp", "bmp"],
  ["image/x-icon", "ico"],
  ["image/vnd.microsoft.icon", "ico"],
]);

/** The type of a content, without whatever else its header says. */
export function toMediaType(contentType: string | null | undefined): string | undefined {
  const type = contentType ? MIMEType.parse(contentType)?.essence : undefined;
  return type ?? (contentType?.split(";", 1)[0]?.trim().toLowerCase() || undefined);
}

export function findImageExtension(mediaType: string | undefined): string | undefined {
  return mediaType === undefined ? undefined : EXTENSIONS.get(mediaType);
}
