import { createHash } from "node:crypto";

/** The same for the same address, which has to be normalised before. */
export function linkPreviewId(url: string): string {
  return createHash("sha256").update(url).digest("hex");
}
