import { parseRecord } from "../../../../../../shared/values.ts";
import type { NewBlockReference, SourceBlockRow } from "../../working-database/rows.ts";
import { findStoredName } from "../links/link-targets.ts";

/** The first group of each is what the reference leads to: the name of a page, or the id of a block. */
export const REFERENCE_PATTERNS = {
  // In double braces, the brackets name a part of the page; with a blank behind them, they are a condition of a shell.
  wikilink: /(?<!\{\{)\[\[(?!\s)([^[\]|\n]+?)(?:#[^[\]|\n]+)?(?:\\?\|[^[\]\n]*)?\]\]/g,
  blockRef: /(?<!\{\{(?:\[\[)?embed(?:\]\])?:\s*)\(\(([\w-]+)\)\)/g,
  embed: /\{\{(?:\[\[)?embed(?:\]\])?:\s*\(\(([^()]+)\)\)\s*\}\}/g,
};

const KINDS = [
  { pattern: REFERENCE_PATTERNS.wikilink, type: "wikilink", sign: "wl", opening: "[[" },
  { pattern: REFERENCE_PATTERNS.blockRef, type: "block-ref", sign: "br", opening: "((" },
  { pattern: REFERENCE_PATTERNS.embed, type: "embed", sign: "em", opening: "((" },
];

const NAMES_FILES = '"resource_uri"';

/** To pages and blocks. `![[sea.png]]` is a file, which the export looks for by itself. */
export function discoverReferences({
  _id,
  content,
  metadata: json,
}: Pick<SourceBlockRow, "_id" | "content" | "metadata">): NewBlockReference[] {
  const references: NewBlockReference[] = [];
  const metadata = json?.includes(NAMES_FILES) ? parseRecord(json) : undefined;
  const isFile = (reference: string) =>
    metadata && findStoredName({ link: toLink(reference) }, { metadata, content }) !== undefined;
  for (const { pattern, type, sign, opening } of KINDS) {
    if (!content.includes(opening)) continue;
    for (const [reference, target] of content.matchAll(pattern)) {
      if (type === "wikilink" && isFile(reference)) continue;
      references.push({
        reference_id: `ref-${_id}-${sign}-${references.length}`,
        source_block_id: _id,
        target_block_uid: target!,
        reference_type: type,
        reference_content: reference,
        status: "PENDING",
      });
    }
  }
  return references;
}

const toLink = (wikilink: string): string => wikilink.replace(/^\[\[|\\?(?:\|.*)?\]\]$/gs, "").trim();
