import { sanitizeFilename } from "../../transform/page-path.ts";

/** Documents link to each other by their titles, so both come from one rule. Empty when nothing usable remains. */
export function projectionFileSlug(title: string): string {
  return sanitizeFilename(title);
}
