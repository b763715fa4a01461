import { isRecord, type PlainRecord } from "../../../../libs/parse-record.ts";
import { buildPlainTextDomainAst } from "../build-plain-text-domain-ast.ts";
import type { ParsedTree } from "../parsed-tree.ts";

const ESCAPED: Readonly<Record<string, string>> = { "&amp;": "&", "&lt;": "<", "&gt;": ">" };

/** X hands out posts with three characters escaped, and messages as they were written. */
export function buildTweetDomainAst(text: string, metadata: PlainRecord | undefined): ParsedTree | undefined {
  const source = metadata?.processed_data;
  if (!isRecord(source) || source.blockType !== "tweet") return undefined;
  const written = text.replace(/&(?:amp|lt|gt);/g, (escaped) => ESCAPED[escaped]!);
  return buildPlainTextDomainAst(written, metadata);
}
