import { hasTooMuchMarkup } from "../../../../../../../shared/markdown/has-too-much-markup.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { isLinkToFile } from "../../../shared/documents/find-linked-file.ts";
import { linksIn, type MarkdownLink } from "../../../shared/markdown/links-in.ts";
import type { Range } from "../../../shared/markdown/markdown-source.ts";
import { withDefinitions } from "../../../shared/markdown/used-definitions.ts";
import { writtenTextOf } from "../../../shared/markdown/written-text-of.ts";
import { withoutCode } from "../source/without-code.ts";

export interface Reference {
  /** As the text has it, without its alias: "Kyoto#Temples" or "../photos/sea%20view.png". */
  readonly link: string;
  /** The text shows what it leads to in its place. */
  readonly isEmbedded: boolean;
  /** `[[Kyoto]]`, which may name a note wherever it lies. */
  readonly isByName: boolean;
}

export interface WrittenReference extends Reference, Pick<MarkdownLink, "isDefinition" | "isExplained"> {
  /** Where the written text of the block has the link, as far as that is known. */
  readonly place?: Range | undefined;
}

export type ReferringBlock = Pick<PluginBlockOutput, "content" | "metadata">;

const WIKI_LINK = /(!?\[\[[^\S\n]*)([^[\]\n|]+)(?:\|[^[\]\n]*)?\]\]/g;
/** Behind a text in brackets, or behind the name that stands for it. */
const FILE_LINK = /\](?:\(\s*|:\s*)<?(?![a-z][a-z\d+.-]+:|\/\/|#)[^\s)]|<img\s/i;

/** All that a block of a note refers to in the folder that the note lies in, and where. */
export function referencesIn(block: ReferringBlock): WrittenReference[] {
  if (block.metadata?.blockType === "code") return [];
  const written = writtenTextOf(block);
  const references: WrittenReference[] = [];
  if (written.includes("[[")) {
    for (const { 1: sign = "", 2: name = "", index } of withoutCode(written).matchAll(WIKI_LINK)) {
      const link = name.replace(/\\$/, "").trimEnd();
      const start = index + sign.length;
      const place = { start, end: start + link.length };
      if (link !== "") references.push({ link, isEmbedded: sign.startsWith("!"), isByName: true, place });
    }
  }
  // To parse a text takes long, and most hold no such link.
  const text = withDefinitions(written, block.metadata);
  if (FILE_LINK.test(text) && !hasTooMuchMarkup(text)) {
    for (const { url: link, isPicture: isEmbedded, place, ...form } of linksIn(text)) {
      const isInText = (place?.start ?? 0) <= written.length;
      if (isInText && isLinkToFile(link) && !link.startsWith("#")) {
        references.push({ link, isEmbedded, isByName: false, place, ...form });
      }
    }
  }
  return references;
}

/** What it refers to, each once. */
export function listReferences(block: ReferringBlock): Iterable<Reference> {
  const found = new Map<string, Reference>();
  for (const { link, isEmbedded, isByName, isDefinition } of referencesIn(block)) {
    if (isDefinition || found.get(link)?.isEmbedded) continue;
    found.set(link, { link, isEmbedded, isByName });
  }
  return found.values();
}
