/**
 * Finds a file name's extension and the MIME type for it; extensions not listed here have none.
 */
const MIME_TYPES = new Map([
  [".md", "text/markdown"],
  [".txt", "text/plain"],
  [".json", "application/json"],
  [".xml", "application/xml"],
  [".html", "text/html"],
  [".css", "text/css"],
  [".js", "application/javascript"],
  [".ts", "application/typescript"],
  [".jpg", "image/jpeg"],
  [".jpeg", "image/jpeg"],
  [".png", "image/png"],
  [".gif", "image/gif"],
  [".pdf", "application/pdf"],
  [".zip", "application/zip"],
]);

export function getExtension(fileName: string): string {
  const lastDot = fileName.lastIndexOf(".");
  // Above 0, not -1, so that ".gitignore" has no extension. "archive.tar.gz" gives ".gz", and a
  // trailing dot gives ".".
  return lastDot > 0 ? fileName.slice(lastDot) : "";
}

export function getMimeType(extension: string): string | undefined {
  return MIME_TYPES.get(extension.toLowerCase());
}
