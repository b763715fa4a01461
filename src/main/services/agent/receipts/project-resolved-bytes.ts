import { isUtf8 } from "node:buffer";
import { z } from "zod";
import { escapeSourceText } from "../../vault-query/projections/escape-source-text.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";

const ResolvedBytesSchema = z.object({
  bytes: z.instanceof(Uint8Array),
  byteCount: z.number().optional().catch(undefined),
  contentHashPrefix: z.string().catch(""),
  source: z.string().optional().catch(undefined),
  staleContent: z.boolean().catch(false),
  warnings: z.array(z.string()).catch([]),
});

/** What a model reads of a file. The rest would fill its context. */
const MAX_SHOWN_BYTES = 16 * 1024;
const LONGEST_CHARACTER_BYTES = 4;

/** Never holds the file itself: what is kept of an answer would keep the file, too. */
export function projectResolvedBytes(
  result: unknown,
  defaultSource: string,
): ProjectedToolResult | undefined {
  const { data: file } = ResolvedBytesSchema.safeParse(result);
  if (!file) return undefined;
  const { bytes, byteCount = bytes.length, contentHashPrefix, staleContent, warnings } = file;
  const excerpt = Buffer.from(bytes.subarray(0, MAX_SHOWN_BYTES));
  const truncated = byteCount > excerpt.length;
  const encoding = isText(excerpt, truncated) ? "utf-8" : "base64";
  const content =
    encoding === "utf-8" ? escapeSourceText(excerpt.toString()).text : excerpt.toString("base64");
  const headLine = [
    `Resolved ${byteCount} byte(s) as ${encoding}`,
    truncated ? ` (truncated to first ${MAX_SHOWN_BYTES} bytes for context)` : "",
    staleContent ? " [stale content]" : "",
    ".",
  ].join("");
  return {
    structuredContent: {
      encoding,
      content,
      byteCount,
      contentHashPrefix,
      source: file.source ?? defaultSource,
      truncated,
      staleContent,
      warnings,
    },
    text: encoding === "utf-8" ? `${headLine}\n\n${content}` : headLine,
    _meta: { projectionVersion: "resolve-bytes.v1", byteCount, contentHashPrefix, truncated },
  };
}

// The cut can go through a character.
function isText(bytes: Buffer, isCut: boolean): boolean {
  if (bytes.includes(0)) return false;
  const ends = isCut ? LONGEST_CHARACTER_BYTES : 1;
  return Array.from({ length: ends }, (_, missing) => bytes.subarray(0, bytes.length - missing)).some(isUtf8);
}
