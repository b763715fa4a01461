/**
 * Looks file extensions up in one fixed table. Its keys are lower case and have no dot, so a new
 * entry is found only when written that way.
 */
const MIME_TYPES = new Map([
  ["jpg", "image/jpeg"],
  ["jpeg", "image/jpeg"],
  ["png", "image/png"],
  ["gif", "image/gif"],
  ["webp", "image/webp"],
  ["svg", "image/svg+xml"],
  ["bmp", "image/bmp"],
  ["ico", "image/x-icon"],
  ["mp3", "audio/mpeg"],
  ["ogg", "audio/ogg"],
  ["wav", "audio/wav"],
  ["webm", "audio/webm"],
  ["aac", "audio/aac"],
  ["m4a", "audio/mp4"],
  ["flac", "audio/flac"],
  ["mp4", "video/mp4"],
  ["mov", "video/quicktime"],
  ["avi", "video/x-msvideo"],
  ["mkv", "video/x-matroska"],
  ["flv", "video/x-flv"],
  ["pdf", "application/pdf"],
  ["txt", "text/plain"],
  ["md", "text/markdown"],
  ["json", "application/json"],
]);

/** How a window shows a file, by its extension without the dot. */
export function getMimeType(extension: string): string {
  // "JPG" is folded to "jpg" and gives image/jpeg. ".jpg" or an extension missing from the table
  // gets the generic binary type.
  return MIME_TYPES.get(extension.toLowerCase()) ?? "application/octet-stream";
}
