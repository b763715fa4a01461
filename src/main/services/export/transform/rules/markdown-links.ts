import { escapeMarkdownText, toMarkdownTarget } from "../escape-markdown.ts";
import { parseInternalAddress } from "../internal-address.ts";
import { createContextRule } from "../rule-families.ts";
import type { TransformContext } from "../transform-context.ts";
import type { TransformOutput } from "../transform-rule.ts";
import { findLinkedPage, findNamedNote, toPageTarget } from "./linked-page.ts";
import { NO_LOSS, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";

/** Pictures and code in a label keep their brackets. */
const MARKUP_OR_BRACKET = /(`+).+?\1|\\.|!\[[^\]]*\]\([^)]*\)|[[\]]/gs;

export const markdownLinkRule = createContextRule({
  ...ruleFor("link", "markdown"),
  ...NO_LOSS,
  groups: ["formatting"],
  render: ({ attributes }, text, context) => {
    // Notes apps find a note by its name alone.
    if (findNamedNote(attributes) !== undefined) return { output: String(attributes.written) };
    const url = textIn(attributes, "url");
    if (url === undefined) return { output: text };
    const shown = text || escapeMarkdownText(textIn(attributes, "displayText") ?? url);
    if (url.startsWith("kestrune://internal/")) return writeInternalLink(url, shown, context);
    const page = findLinkedPage(url, withoutEscapes(shown));
    if (page !== undefined && context.hasPage(page)) return { output: writePageLink(page, shown, context) };
    if (isPlainAddress(shown, url)) return { output: shown };
    if (withoutEscapes(shown) === url && /^[a-z][a-z+.-]+:[^\s<>]+$/i.test(url))
      return { output: `<${url}>` };
    return { output: writeMarkdownLink(shown, url, textIn(attributes, "title")) };
  },
});

/** A piece of another page that the text shows in its place. */
export const markdownTransclusionRule = createContextRule({
  ...ruleFor("transclusion", "markdown"),
  ...SMALL_LOSS,
  recoveryHint: "Open the page in the program that made it",
  render: ({ attributes }, text, context) => {
    const target = textIn(attributes, "target") ?? "";
    const address = parseInternalAddress(target);
    if (address) return writeInternalLink(target, text || address.id, context);
    return { output: text || (/^https?:/i.test(target) ? `<${target}>` : target) };
  },
});

export function writeMarkdownLink(text: string, url: string, title?: string): string {
  const label = text.replace(MARKUP_OR_BRACKET, (found) => (/^[[\]]$/.test(found) ? `\\${found}` : found));
  const hasTitle = title !== undefined && title !== withoutEscapes(text);
  return `[${label}](${toMarkdownTarget(url)}${hasTitle ? ` "${title.replace(/["\\]/g, "\\$&")}"` : ""})`;
}

/** Only pages become files that a link can lead to. */
function writeInternalLink(url: string, text: string, context: TransformContext): TransformOutput {
  const address = parseInternalAddress(url);
  if (address?.kind === "page" || (address && context.hasPage(address.id))) {
    return { output: writePageLink(address.id, text, context) };
  }
  return { output: text, metadata: { lossinessNotes: "Link to a block of the vault written as text" } };
}

function writePageLink(pageName: string, text: string, { getPagePath }: TransformContext): string {
  return writeMarkdownLink(text, toPageTarget(getPagePath(pageName)));
}

/** Readers find such addresses in running text. */
function isPlainAddress(text: string, url: string): boolean {
  return /^(?:https?:\/\/|www\.|[\w.-]+@)[\w./@=?&%+-]+$/.test(text)
    ? [text, `http://${text}`, `mailto:${text}`].includes(url)
    : false;
}

const withoutEscapes = (text: string): string => text.replace(/\\([!-/:-@[-`{-~])/g, "$1");
