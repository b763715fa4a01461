import { EntityType } from "./entity-type.ts";

export type MediaEntityType = "Image" | "Video" | "Audio" | "Pdf" | "File";

/** What a file is to its block, by its MIME type. */
export function inferMediaType(mimeType: string): MediaEntityType {
  const type = mimeType.trim().toLowerCase();
  if (type.startsWith("image/")) return EntityType.Image;
  if (type.startsWith("video/")) return EntityType.Video;
  if (type.startsWith("audio/")) return EntityType.Audio;
  return /^application\/(?:x-)?pdf\b/.test(type) ? EntityType.Pdf : EntityType.File;
}
