/*
 * Makes the markdown tree that the importers work on. Text without markup takes a short way that
 * skips the parser; other text has its formulas and wide emphasis protected, is parsed, and gets
 * both back in the tree. Then the caller's passes run, and last come the steps that fit the tree
 * to annotated text. `markdownTree` is the bare parser with its limits, for callers that need
 * places in the source.
 */
import type { Root } from "mdast";
import { fromMarkdown, type Options } from "mdast-util-from-markdown";
import { frontmatterFromMarkdown } from "mdast-util-frontmatter";
import { gfmFromMarkdown } from "mdast-util-gfm";
import { frontmatter } from "micromark-extension-frontmatter";
import { gfm } from "micromark-extension-gfm";
import { formulaPass, protectFormulas } from "../../../../../../shared/markdown/formulas.ts";
import { hasTooMuchMarkup } from "../../../../../../shared/markdown/has-too-much-markup.ts";
import { toShownCallout } from "../../shared/markdown/callout-node.ts";
import { GFM_SYNTAX_OPTIONS, gfmSyntax } from "../../shared/markdown/gfm-syntax.ts";
import { recogniseCallouts } from "../../shared/markdown/transform-markdown-tree.ts";
import { formatByTags } from "./format-by-tags.ts";
import { keepLostText } from "./keep-lost-text.ts";
import { listNumberingPass } from "./list-numbering-pass.ts";
import type { MarkdownPass } from "./markdown-pass.ts";
import { plainParagraphs } from "./plain-paragraphs.ts";
import { resolveReferences } from "./resolve-references.ts";
import { protectWideEmphasis, unprotectWideEmphasis } from "./wide-emphasis.ts";

/** What a block holds beyond that was printed by a program. */
const MAX_CHARACTERS = 2_000_000;
/** What GFM adds to markdown, which costs as much as all the rest. */
const GFM_MARKUP = /[|~@&\\]|:\/\/|www\.|\[(?:\^|[\sx]\])|:-|-:/i;
const LONG_TEXT_CHARACTERS = 30_000;
const GFM = gfmOptions(gfm(GFM_SYNTAX_OPTIONS));
const GFM_OF_LONG_TEXT = gfmOptions(gfmSyntax());

export function parseMarkdown(text: string, flavor = "gfm", passes: readonly MarkdownPass[] = []): Root {
  const source = protectFormulas(text);
  const hasFormulas = source !== text;
  // A text taken this way never reaches the limits in `markdownTree`, so it is not refused for its
  // length.
  const plain = hasFormulas ? undefined : plainParagraphs(text);
  const protectedSource = protectWideEmphasis(source);
  const tree = plain ?? markdownTree(protectedSource, flavor);
  if (protectedSource !== source) unprotectWideEmphasis(tree);
  if (hasFormulas) formulaPass(tree);
  // The passes still see HTML nodes, references and breaks here, which the steps below turn into
  // other nodes.
  for (const pass of passes) pass(tree);
  // A plain tree holds nothing but paragraphs of text when it is made, so these steps are spared.
  // The searches for signs in the text spare single steps likewise.
  if (!plain) {
    if (text.includes("[!")) recogniseCallouts(tree, toShownCallout);
    if (text.includes("]:")) resolveReferences(tree);
    listNumberingPass(tree);
    // Has to precede `formatByTags`, which would take HTML blocks in a quote or list item for
    // inline tags and leave bare text there.
    keepLostText(tree);
    if (text.includes("<")) formatByTags(tree);
  }
  return tree;
}

/** What the markdown parser makes of the text. */
export function markdownTree(text: string, flavor = "gfm"): Root {
  // Checked before any parsing, as the parser cannot be stopped once it runs. Callers recognise
  // the refusal by its `RangeError`.
  if (text.length > MAX_CHARACTERS || hasTooMuchMarkup(text)) {
    throw new RangeError("The text has too much markup to be parsed");
  }
  if (flavor !== "gfm") return fromMarkdown(text);
  const { withFrontMatter, withoutIt } = text.length > LONG_TEXT_CHARACTERS ? GFM_OF_LONG_TEXT : GFM;
  // Front matter can stand only at the very start, so its extension is left out for other texts.
  if (text.startsWith("---")) return fromMarkdown(text, withFrontMatter);
  // Without signs of GFM, the plain parser gives the same tree for less.
  return fromMarkdown(text, GFM_MARKUP.test(text) ? withoutIt : undefined);
}

function gfmOptions(syntax: ReturnType<typeof gfm>): Record<"withFrontMatter" | "withoutIt", Options> {
  return {
    withFrontMatter: {
      extensions: [syntax, frontmatter()],
      mdastExtensions: [gfmFromMarkdown(), frontmatterFromMarkdown()],
    },
    withoutIt: { extensions: [syntax], mdastExtensions: [gfmFromMarkdown()] },
  };
}
