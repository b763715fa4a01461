/*
 * Derives the flags of an item or of a single attachment from MIME types and, for items, from the
 * text. Both exported functions copy the defaults first, because markMedia writes into the object
 * it is given.
 */
import { DEFAULT_PROPERTY_FLAGS, type PropertyFlags } from "../../../../shared/vocabulary/property-flags.ts";
import type { PstAttachmentFile } from "../pst-records.ts";

const MEDIA = [
  ["image/", "hasImage"],
  ["video/", "hasVideo"],
  ["audio/", "hasAudio"],
] as const;

/** What an item holds, by its attachments and text. */
export function computePropertyFlags(attachments: readonly PstAttachmentFile[], text = ""): PropertyFlags {
  const flags = { ...DEFAULT_PROPERTY_FLAGS, hasAttachments: attachments.length > 0 };
  for (const { mimeType } of attachments)
    markMedia(flags, mimeType, /pdf|document|msword|spreadsheet|presentation/);
  return { ...flags, hasCodeBlock: /```.*?```/s.test(text), hasLink: /https?:\/\/\S/.test(text) };
}

export function flagsOfAttachment({ mimeType }: PstAttachmentFile): PropertyFlags {
  const flags = { ...DEFAULT_PROPERTY_FLAGS };
  markMedia(flags, mimeType, /pdf|document|msword/);
  return flags;
}

function markMedia(flags: PropertyFlags, mimeType = "", documents: RegExp): void {
  const type = mimeType.toLowerCase();
  // Media types win: only a type with none of these beginnings is tested as a document.
  const media = MEDIA.find(([beginning]) => type.startsWith(beginning));
  if (media) flags[media[1]] = true;
  else if (documents.test(type)) flags.hasDocument = true;
}
