/*
 * Builds the rules that turn annotated text into plain text for one target format, leaving few
 * signs: list markers, checkboxes, footnote references, strikethrough and addresses in
 * parentheses. Some types pass through, some are stripped of their formatting, and the rest are
 * rendered by small functions that read the attributes, often with the text as a fallback. One
 * function chooses the marker of a list item, and links, citations and media share another that
 * appends an address. A caller can replace the item signs, as the Roam rules do for checkboxes.
 */
import {
  createAttributeRule,
  createContextRule,
  createPassthroughRule,
  createStripRule,
} from "../rule-families.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { createEncryptedTextRule } from "./encrypted-text.ts";
import {
  indentLines,
  itemNumberIn,
  NO_LOSS,
  noteLabelIn,
  ruleFor,
  SMALL_LOSS,
  textIn,
} from "./rule-basics.ts";

/** Only the program that has the note can follow it. */
const NOTE_ADDRESS = /^(?:evernote:|#)/;

/**
 * These and the plain types below go through the same passthrough rule. A type belongs in one of
 * the three lists alone, as its id is made from its name and would otherwise repeat.
 */
const KEPT = ["blockquote", "bullet_list", "ordered_list", "table", "fence", "code_block"];
const PLAIN = ["frontmatter", "formula", "date", "file_path", "tool_result", "html_inline", "html_block"];
const STRIPPED = [
  "strong",
  "emphasis",
  "highlight",
  "subscript",
  "underline",
  "styled_span",
  "heading",
  "code_inline",
  "roam_component",
  "roam_attribute",
  "entity_reference",
  "transclusion",
];

/** What stands before items of a list. */
interface ItemSigns {
  readonly done: string;
  readonly open: string;
  /** As where the text refers to the note. */
  readonly note: (label: string) => string;
}
/**
 * The label goes in unchanged, so "iv" becomes "[^iv]". The superscript and footnote rules write
 * references in the same form, which lets a note and its reference match.
 */
export const TEXT_SIGNS: ItemSigns = { done: "[x]", open: "[ ]", note: (label) => `[^${label}]` };

/** For formats whose text is nothing but text: signs and tags would be read aloud. */
export function createTextRules(targetFormat: string, signs = TEXT_SIGNS): TransformRule[] {
  const rule = (type: string, render: (text: string, attributes: AnnotationAttributes) => string) =>
    createAttributeRule({ ...ruleFor(type, targetFormat), ...SMALL_LOSS, render });
  // Cells and rows depend on each other: a cell ends with a tab and the row drops the last one, so
  // the cells "a" and "b" end up with a single tab between them and none behind.
  return [
    createPassthroughRule({ ...ruleFor("paragraph", targetFormat), id: `text-to-${targetFormat}` }),
    ...[...KEPT, ...PLAIN].map((type) => createPassthroughRule(ruleFor(type, targetFormat))),
    ...STRIPPED.map((type) => createStripRule(ruleFor(type, targetFormat))),
    createAttributeRule({ ...ruleFor("hardbreak", targetFormat), ...NO_LOSS, render: () => "\n" }),
    rule("list_item", (text, attributes) => indentLines(text, markerOf(attributes, signs), "  ")),
    rule("table_row", (cells) => cells.replace(/\t$/, "")),
    rule("table_cell", (text) => `${text}\t`),
    createContextRule({
      ...ruleFor("link", targetFormat),
      ...SMALL_LOSS,
      render: ({ attributes }, text, { findTarget }) => {
        // The shown text goes along with the url, so that the target can be looked up by either. A
        // target that is a file or a block leaves the text alone.
        const target = findTarget({ link: textIn(attributes, "url") ?? "", shown: text });
        return { output: target?.kind === "address" ? addAddress(text, { url: target.address }) : text };
      },
    }),
    // The old price before the new one, and the sign of a note behind a number, would make another number.
    rule("delete", (text) => text.replace(/\S(?:.*\S)?/s, "~~$&~~")),
    rule("superscript", (text, attributes) => {
      // With the footnote "1", the text "[1]" becomes "[^1]" by changing its first bracket, and a
      // bare "1" is replaced by "[^1]" as a whole.
      const footnote = textIn(attributes, "footnote");
      // The sign may lead to its note.
      if (footnote) return text.startsWith("[") ? text.replace("[", "[^") : `[^${footnote}]`;
      // Parentheses hold several words together: "2" gives "^2", but "n + 1" gives "^(n + 1)".
      return /\s/.test(text.trim()) ? `^(${text.trim()})` : `^${text}`;
    }),
    rule("citation_marker", (text, attributes) =>
      addAddress(text || (textIn(attributes, "title") ?? ""), attributes),
    ),
    rule("media", (text, attributes) => {
      // The word "media" stands in when there is no alt text, file name or text, so that the place
      // doesn't vanish.
      const name = textIn(attributes, "alt", "filename") ?? (text || "media");
      const source = textIn(attributes, "src") ?? "";
      // Files of the vault don't come with such a text.
      return /^https?:/i.test(source) ? addAddress(name, { url: source }) : name;
    }),
    rule("callout", addTitle),
    rule("artifact", addTitle),
    rule("tool_use", (text, attributes) =>
      [`Tool: ${textIn(attributes, "toolName") ?? "unknown"}`, text].filter(Boolean).join("\n"),
    ),
    createAttributeRule({
      ...ruleFor("thinking_block", targetFormat),
      ...SMALL_LOSS,
      groups: ["advanced", "reasoning"],
      suppressWhenDisabled: true,
      // The full content in the attributes counts only when the text is empty, so nothing is
      // written twice.
      render: (text, attributes) => text || (textIn(attributes, "fullContent") ?? ""),
    }),
    rule("footnote", (text, attributes) => `[^${textIn(attributes, "id", "label", "identifier") ?? text}]`),
    ...["tag", "hashtag", "roam_tag"].map((type) =>
      rule(type, (text, attributes) => text || `#${textIn(attributes, "tag") ?? ""}`),
    ),
    rule("mention", (text, attributes) => text || `@${textIn(attributes, "username") ?? ""}`),
    createEncryptedTextRule(targetFormat),
    rule("thematic_break", () => "---"),
    rule("horizontal_rule", () => "---"),
  ];
}

function markerOf(attributes: AnnotationAttributes, signs: ItemSigns): string {
  // Notes must be asked for before numbers, which read the same label: a numbered item with the
  // label "1" and the order 0 would begin with "1 " instead of "[^1]: ".
  const noteLabel = noteLabelIn(attributes);
  if (noteLabel) return `${signs.note(noteLabel)}: `;
  const number = itemNumberIn(attributes);
  if (number) return `${number} `;
  // Only a real true counts as done. A missing value or the text "true" leaves the item open.
  if (attributes.markerType === "checkbox")
    return `${attributes.isChecked === true ? signs.done : signs.open} `;
  return "- ";
}

/** Without its address, a link would lead nowhere. */
function addAddress(text: string, attributes: AnnotationAttributes): string {
  const url = textIn(attributes, "url");
  // An address is left out if the text already shows the end of it, as a link does whose text is
  // its own url. An empty text gets none either, since every string ends with the empty one.
  const isTold = url === undefined || url.endsWith(text) || NOTE_ADDRESS.test(url);
  return isTold ? text : `${text} (${url})`;
}

/**
 * A missing title or an empty text is dropped before joining, so neither leaves an empty line
 * behind.
 */
function addTitle(text: string, attributes: AnnotationAttributes): string {
  return [textIn(attributes, "title"), text].filter(Boolean).join("\n");
}
