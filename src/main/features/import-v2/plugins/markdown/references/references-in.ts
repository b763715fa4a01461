import { hasTooMuchMarkup } from "../../../../../../../shared/markdown/has-too-much-markup.ts";
import type { PluginBlockOutput } from "../../../framework/plugin-block-output.ts";
import { isLinkToFile } from "../../../shared/documents/find-linked-file.ts";
import { linksIn } from "../../../shared/markdown/links-in.ts";
import { withDefinitions } from "../../../shared/markdown/used-definitions.ts";
import { writtenTextOf } from "../../../shared/markdown/written-text-of.ts";

export interface Reference {
  /** As the text has it, without its alias: "Kyoto#Temples" or "../photos/sea%20view.png". */
  readonly link: string;
  /** The text shows what it leads to in its place. */
  readonly isEmbedded: boolean;
  /** `[[Kyoto]]`, which may name a note wherever it lies. */
  readonly isByName: boolean;
}

const WIKI_LINK = /(!?)\[\[([^[\]\n|]+)(?:\|[^[\]\n]*)?\]\]/g;
const CODE = /`[^`\n]+`/g;
/** Behind a text in brackets, or behind the name that stands for it. */
const FILE_LINK = /\](?:\(\s*|:\s+)<?(?![a-z][a-z\d+.-]+:|\/\/|#)[^\s)]|<img\s/i;

/** What a block of a note refers to in the folder that the note lies in, each once. */
export function referencesIn(block: Pick<PluginBlockOutput, "content" | "metadata">): Iterable<Reference> {
  if (block.metadata?.blockType === "code") return [];
  const text = withDefinitions(writtenTextOf(block), block.metadata);
  const found = new Map<string, Reference>();
  const add = (reference: Reference) => {
    const known = found.get(reference.link);
    found.set(reference.link, known?.isEmbedded ? known : reference);
  };
  if (text.includes("[[")) {
    for (const [, sign, link = ""] of text.replace(CODE, "").matchAll(WIKI_LINK)) {
      add({ link: link.replace(/\\$/, "").trim(), isEmbedded: sign === "!", isByName: true });
    }
  }
  // To parse a text takes long, and most hold no such link.
  if (FILE_LINK.test(text) && !hasTooMuchMarkup(text)) {
    for (const { url: link, isPicture: isEmbedded } of linksIn(text)) {
      if (isLinkToFile(link) && !link.startsWith("#")) add({ link, isEmbedded, isByName: false });
    }
  }
  return found.values();
}
