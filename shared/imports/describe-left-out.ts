/*
 * Words the counts of what was left out as one line, or undefined when there are none.
 */
import { countOf } from "../count-of.ts";
import type { LeftOut } from "./left-out.ts";

/** "Left out: 3 entries, 1 file, the text of 2 files". */
export function describeLeftOut({ entries, files, texts, parts }: LeftOut = {}): string | undefined {
  // A count of 0 or an absent one stays falsy and is filtered out, so "0 files" never shows.
  const missing = [
    entries && countOf(entries, "entry", "entries"),
    files && countOf(files, "file"),
    texts && `the text of ${countOf(texts, "file")}`,
    parts && `parts of ${countOf(parts, "file")}`,
  ].filter(Boolean);
  return missing.length > 0 ? `Left out: ${missing.join(", ")}` : undefined;
}
