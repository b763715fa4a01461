import type { ElementCounts } from "./count-elements.ts";

/** What kinds of resources there are. Whatever is neither seen nor heard is an attachment. */
export function splitMimeTypes(byMimeType: ElementCounts) {
  const split = { images: 0, videos: 0, audio: 0, attachments: 0 };
  for (const [mimeType, count] of Object.entries(byMimeType))
    split[categoryOf(mimeType.toLowerCase())] += count;
  return split;
}

function categoryOf(mimeType: string) {
  if (mimeType.startsWith("image/")) return "images";
  if (mimeType.startsWith("video/")) return "videos";
  return mimeType.startsWith("audio/") ? "audio" : "attachments";
}
