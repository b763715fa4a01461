/*
 * Writes links and transclusions as Markdown, in the shortest form that still leads to the same
 * place. Links that were written with double brackets are relinked from their original text.
 * Otherwise `findTarget` decides: an outside address becomes bare text, an address in angle
 * brackets or a full link, and all else goes to `writeInternalLink`, which transclusions of
 * internal addresses use as well. Labels are already escaped when they get here, so
 * `withoutEscapes` comes before any comparison with a name or a title.
 */
import { escapeMarkdownText, toMarkdownTarget } from "../escape-markdown.ts";
import { parseInternalAddress } from "../internal-address.ts";
import type { LinkTarget } from "../link-target.ts";
import { relinkText } from "../relink-text.ts";
import { createContextRule } from "../rule-families.ts";
import type { TransformOutput } from "../transform-rule.ts";
import { writeTarget } from "../write-target.ts";
import { findNamedNote, isNameOf } from "./named-note.ts";
import { linkIn, NO_LOSS, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";

/** Pictures and code in a label keep their brackets. */
const MARKUP_OR_BRACKET = /(`+).+?\1|\\.|!\[[^\]]*\]\([^)]*\)|[[\]]/gs;

/** Within `[[…]]`, they mean something else. */
const NO_NAME = /[[\]|#\n]/;

export const markdownLinkRule = createContextRule({
  ...ruleFor("link", "markdown"),
  ...NO_LOSS,
  groups: ["formatting"],
  render: ({ attributes }, text, context) => {
    // Notes apps find a note by its name alone.
    if (findNamedNote(attributes) !== undefined) {
      return {
        output: relinkText({ content: String(attributes.written), metadata: {} }, context.findTarget),
      };
    }
    const url = textIn(attributes, "url");
    if (url === undefined) return { output: text };
    // The children are already Markdown, whereas the attributes are raw and need escaping.
    const shown = text || escapeMarkdownText(textIn(attributes, "displayText") ?? url);
    const words = withoutEscapes(shown);
    const target = context.findTarget(linkIn(attributes, words));
    if (target?.kind !== "address") return writeInternalLink(url, shown, target);
    const { address } = target;
    // The order goes from the shortest form to the longest. Angle brackets fit only if the words
    // equal the address and it has a scheme and neither blanks nor angle brackets.
    if (isPlainAddress(shown, address)) return { output: shown };
    if (words === address && /^[a-z][a-z+.-]+:[^\s<>]+$/i.test(address)) return { output: `<${address}>` };
    return { output: writeMarkdownLink(shown, toMarkdownTarget(address), textIn(attributes, "title")) };
  },
});

/** A piece of another page that the text shows in its place. */
export const markdownTransclusionRule = createContextRule({
  ...ruleFor("transclusion", "markdown"),
  ...SMALL_LOSS,
  recoveryHint: "Open the page in the program that made it",
  render: ({ attributes }, text, { findTarget }) => {
    const link = textIn(attributes, "target") ?? "";
    const address = parseInternalAddress(link);
    // Without a label, the id of the page or block stands in for it.
    if (address) return writeInternalLink(link, text || address.id, findTarget({ link }));
    return { output: text || (/^https?:/i.test(link) ? `<${link}>` : link) };
  },
});

/** To a document or a file of the export. Of a page that isn't there, notes apps know at least the name. */
function writeInternalLink(url: string, text: string, target: LinkTarget | undefined): TransformOutput {
  if (target?.kind === "document" || target?.kind === "file") {
    // The part after the last `#` is kept for documents, so `…#Sights` still leads to that
    // heading; a file gets no such part.
    const place = target.kind === "document" ? (/#[^#]+$/.exec(url)?.[0] ?? "") : "";
    return { output: writeMarkdownLink(text, writeTarget(target, "markdown", place)) };
  }
  const page = parseInternalAddress(url);
  // A name with one of the signs in `NO_NAME` would break the double brackets, so such a link is
  // left as its text.
  if (page?.kind === "page" && !NO_NAME.test(page.id)) {
    const words = withoutEscapes(text);
    // If the label is just another spelling of the page's name, it serves as the name; otherwise
    // the id comes first and the label follows the bar.
    return { output: isNameOf(page.id, words) ? `[[${words}]]` : `[[${page.id}|${text}]]` };
  }
  return { output: text, metadata: { lossinessNotes: "Link to a block of the vault written as text" } };
}

/** `target` as Markdown has it. */
export function writeMarkdownLink(text: string, target: string, title?: string): string {
  // Code, escaped signs and pictures match as a whole and are put back unchanged; only a bracket
  // that matches alone gets a backslash, so `[a]` becomes `\[a\]`.
  const label = text.replace(MARKUP_OR_BRACKET, (found) => (/^[[\]]$/.test(found) ? `\\${found}` : found));
  // A title that repeats the label adds nothing and is dropped.
  const hasTitle = title !== undefined && title !== withoutEscapes(text);
  return `[${label}](${target}${hasTitle ? ` "${title.replace(/["\\]/g, "\\$&")}"` : ""})`;
}

/** Readers find such addresses in running text. */
function isPlainAddress(text: string, url: string): boolean {
  return /^(?:https?:\/\/|www\.|[\w.-]+@)[\w./@=?&%+-]+$/.test(text)
    ? [text, `http://${text}`, `mailto:${text}`].includes(url)
    : false;
}

/**
 * The ranges cover the ASCII punctuation, which is all that Markdown lets a backslash escape.
 * Before a letter, the backslash is part of the text.
 */
const withoutEscapes = (text: string): string => text.replace(/\\([!-/:-@[-`{-~])/g, "$1");
