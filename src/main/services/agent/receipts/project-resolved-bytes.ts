import { z } from "zod";
import type { PlainRecord } from "../../../../../shared/values.ts";
import { escapeSourceText } from "../../vault-query/projections/escape-source-text.ts";
import { unescapeSourceText } from "../../vault-query/projections/unescape-source-text.ts";
import { NOTHING_READS_ON, tellPart } from "../../vault-query/reading/tell-part.ts";
import type { ProjectedToolResult } from "../../vault-query/tool-results/projected-tool-result.ts";

/** What a model reads of a file at a time. More would fill its context. */
export const MOST_BYTES_READ = 16 * 1024;

/** Of a file's text, what a model has asked for. */
export const FilePartSchema = z.object({
  hasText: z.boolean(),
  /** Where the file has none, the reason. */
  text: z.string(),
  mimeType: z.string(),
  offset: z.int(),
  /** Where the text goes on. */
  readsOn: z.object({ tool: z.string(), input: z.string() }).optional(),
});
export type FilePart = z.infer<typeof FilePartSchema>;

const ResolvedBytesSchema = z.object({
  bytes: z.instanceof(Uint8Array),
  forModel: FilePartSchema,
  byteCount: z.number().optional().catch(undefined),
  contentHashPrefix: z.string().catch(""),
  source: z.string().optional().catch(undefined),
  staleContent: z.boolean().catch(false),
  warnings: z.array(z.string()).catch([]),
});

/** Never holds the file itself: what is kept of an answer would keep the file, too. */
export function projectResolvedBytes(
  result: unknown,
  defaultSource: string,
): ProjectedToolResult | undefined {
  const { data: file } = ResolvedBytesSchema.safeParse(result);
  if (!file) return undefined;
  const { bytes, forModel, byteCount = bytes.length, contentHashPrefix, staleContent, warnings } = file;
  const { encoding, content } = readContent(bytes, forModel);
  const truncated = forModel.readsOn !== undefined;
  const headLine = [
    `Resolved ${byteCount} byte(s) as ${encoding}`,
    truncated && forModel.offset === 0 ? ` (truncated to first ${MOST_BYTES_READ} bytes for context)` : "",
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
    text: encoding === "base64" ? headLine : `${headLine}\n\n${content}`,
    _meta: { projectionVersion: "resolve-bytes.v1", byteCount, contentHashPrefix, truncated },
  };
}

function readContent(bytes: Uint8Array, { hasText, text, mimeType, readsOn }: FilePart) {
  const escaped = escapeSourceText(text).text;
  if (hasText) {
    const content = tellPart(escaped, {
      goesOn: readsOn !== undefined,
      readsOn: readsOn ?? NOTHING_READS_ON,
    });
    return { encoding: "utf-8", content };
  }
  // Of a picture, the beginning says nothing.
  if (bytes.length > MOST_BYTES_READ) return { encoding: mimeType, content: escaped };
  return { encoding: "base64", content: Buffer.from(bytes).toString("base64") };
}

/** Where a file goes on of whose answer a model had room only for this beginning. */
export function findRestOfFile(beginning: string, { offset = 0, ...file }: PlainRecord): string {
  const target = Object.entries(file).map(([name, value]) => `${name} ${value}, `);
  return `${target.join("")}offset ${Number(offset) + countCharacters(beginning)}`;
}

/** Rather too few: some are read twice then, and none is missed. */
function countCharacters(beginning: string): number {
  // All signs that are there whole.
  const [, json = ""] = /"content":"((?:[^"\\]|\\u[\da-f]{4}|\\[^u])*)/.exec(beginning) ?? [];
  const read: string = JSON.parse(`"${json}"`);
  // It may end in an entity, or in what is said of the rest.
  return unescapeSourceText(read.replace(/(?:&[#\w]{0,4}|\n{1,2}(?:\[[^\n]{0,250})?)$/, "")).length;
}
