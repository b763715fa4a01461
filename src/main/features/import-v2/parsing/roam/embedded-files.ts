/** Of a target such as "![[plan.png]]", or of an address in its place. */
export const EMBEDDED_FILE = { open: "![[", close: "]]", end: /\]/g };

const IMAGE = /\.(png|jpe?g|gif|webp|svg|bmp|avif|heic|tiff?)(?:[?#].*)?$/is;
const MIME_SUBTYPES: Readonly<Record<string, string>> = { jpg: "jpeg", svg: "svg+xml", tif: "tiff" };

export const isExternalAddress = (target: string): boolean => /^https?:\/\//i.test(target);

export const isImageTarget = (target: string): boolean => IMAGE.test(target);

export function mimeTypeOfImage(uri: string): string {
  const [, extension = "unknown"] = IMAGE.exec(uri.toLowerCase()) ?? [];
  return `image/${MIME_SUBTYPES[extension] ?? extension}`;
}

/** Roam's own storage writes whole paths as one name. */
export function nameOfFile(target: string): string {
  const name = target.replace(/[?#].*$/s, "").replace(/^.*(?:\/|%2F)/is, "");
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
