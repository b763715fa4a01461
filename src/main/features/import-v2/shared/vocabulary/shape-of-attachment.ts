import type { Shape } from "./shapes.ts";

/** Of a file that belongs to a mail or the like, by its MIME type. */
export function shapeOfAttachment(mimeType: string): Shape {
  const [family = ""] = mimeType.split("/", 1);
  if (family === "image") return ["document", "item", "image"];
  if (family === "video" || family === "audio") return ["document", "item", "embed", family];
  const isPdf = /^application\/(?:x-)?pdf$/.test(mimeType);
  return ["document", "item", "embed", isPdf ? "pdf" : "file"];
}
