/*
 * Lists the rules that write annotations as ENML, the markup inside ENEX files. Simple types get a
 * fixed pair of tags from the two tables, and the others compute their markup from attributes.
 * Links and media also ask the context for their target, since what is written depends on its
 * kind. Text that reaches a rule is rendered markup already and must not be escaped again, whereas
 * attributes are raw and must be.
 */
import { extname } from "node:path";
import { mimeTypeOfExtension } from "../../../../features/import-v2/shared/known-file-types.ts";
import { escapeAttribute, escapeHref, escapeXmlText } from "../escape-xml.ts";
import {
  createAttributeRule,
  createContextRule,
  createPassthroughRule,
  createStripRule,
  createWrapRule,
} from "../rule-families.ts";
import type { TransformContext } from "../transform-context.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { writeTarget } from "../write-target.ts";
import { createRoamComponentRule } from "./roam-component-rule.ts";
import {
  cellTagIn,
  headingTagIn,
  linkIn,
  mediaKindIn,
  NO_LOSS,
  noteLabelIn,
  numberIn,
  ruleFor,
  SMALL_LOSS,
  textIn,
} from "./rule-basics.ts";

const ENEX = "enex";
const BLOCK_TAGS = {
  blockquote: "blockquote",
  bullet_list: "ul",
  fence: "pre",
  code_block: "pre",
  frontmatter: "pre",
  table_row: "tr",
  tool_result: "div",
};
/**
 * Joined with BLOCK_TAGS in the list of rules. A type that stood in both would take its tag from
 * here.
 */
const MARK_TAGS = {
  strong: "strong",
  emphasis: "em",
  delete: "strike",
  underline: "u",
  code_inline: "code",
  superscript: "sup",
  subscript: "sub",
};
const HIGHLIGHT = "background-color:#ffef9e";

/**
 * The style is set directly behind the name of the tag, so it has to begin with a space.
 */
const wrap = (type: string, tag: string, style = "") =>
  createWrapRule({ ...ruleFor(type, ENEX), prefix: `<${tag}${style}>`, suffix: `</${tag}>` });

const rule = (type: string, render: (text: string, attributes: AnnotationAttributes) => string) =>
  createAttributeRule({ ...ruleFor(type, ENEX), ...SMALL_LOSS, render });

/** They write ENML, the XHTML of notes, in which every tag is closed. */
export const ENEX_RULES: readonly TransformRule[] = [
  { ...wrap("paragraph", "p"), id: "text-to-enex" },
  ...Object.entries({ ...BLOCK_TAGS, ...MARK_TAGS }).map(([type, tag]) => wrap(type, tag)),
  wrap("highlight", "span", ` style="${HIGHLIGHT}"`),
  rule("heading", (text, attributes) => {
    const tag = headingTagIn(attributes);
    return `<${tag}>${text}</${tag}>`;
  }),
  rule("ordered_list", (items, attributes) => {
    // "order" wins over "start", and 0 counts as a number: a list from 0 gets start="0", one from
    // 9 gets start="9", and one from 1 gets no attribute.
    const start = numberIn(attributes, "order") ?? numberIn(attributes, "start") ?? 1;
    return `<ol${start === 1 ? "" : ` start="${start}"`}>${items}</ol>`;
  }),
  rule("list_item", writeItem),
  rule("table", (rows) => `<table><tbody>${rows}</tbody></table>`),
  rule("table_cell", (text, attributes) => `${cellTagIn(attributes)}${text}</td>`),
  ...["thematic_break", "horizontal_rule"].map((type) => rule(type, () => "<hr/>")),
  createAttributeRule({ ...ruleFor("hardbreak", ENEX), ...NO_LOSS, render: () => "<br/>" }),
  createContextRule({
    ...ruleFor("link", ENEX),
    ...SMALL_LOSS,
    // Nobody knows yet which address Evernote will give to another note. Files stand in the note itself.
    render: ({ attributes }, text, { findTarget }) => {
      const target = findTarget(linkIn(attributes, text));
      // Just a target of the kind "address" becomes a link. With another kind, or without a
      // target, the text stays and the link is gone.
      return { output: target?.kind === "address" ? writeLink(text, target.address) : text };
    },
  }),
  rule("citation_marker", (text, attributes) =>
    writeLink(text || escapeXmlText(textIn(attributes, "title") ?? ""), textIn(attributes, "url")),
  ),
  createContextRule({
    ...ruleFor("media", ENEX),
    ...SMALL_LOSS,
    groups: ["media"],
    render: ({ attributes }, text, context) => ({ output: writeMedia(text, attributes, context) }),
  }),
  rule("callout", writeTitled),
  rule("artifact", writeTitled),
  rule("tool_use", (text, attributes) => {
    // Shown in a <pre> of its own, which is left out when the input is missing or empty.
    const input = textIn(attributes, "inputJson");
    const name = escapeXmlText(textIn(attributes, "toolName") ?? "unknown");
    return `<div>Tool: ${name}</div>${input ? `<pre>${escapeXmlText(input)}</pre>` : ""}${text}`;
  }),
  createAttributeRule({
    ...ruleFor("thinking_block", ENEX),
    ...SMALL_LOSS,
    groups: ["advanced", "reasoning"],
    suppressWhenDisabled: true,
    // The children win. The attribute stands in when they are empty, and has to be escaped because
    // it is raw.
    render: (text, attributes) =>
      `<blockquote>${text || escapeXmlText(textIn(attributes, "fullContent") ?? "")}</blockquote>`,
  }),
  rule(
    "footnote",
    (text, attributes) =>
      `<sup>[^${escapeXmlText(textIn(attributes, "id", "label", "identifier") ?? "") || text}]</sup>`,
  ),
  ...["formula", "date", "file_path", "html_inline", "html_block", "roam_attribute"].map((type) =>
    createPassthroughRule(ruleFor(type, ENEX)),
  ),
  ...["tag", "hashtag", "roam_tag"].map((type) =>
    rule(type, (text, attributes) => text || `#${escapeXmlText(textIn(attributes, "tag") ?? "")}`),
  ),
  rule("mention", (text, attributes) => text || `@${escapeXmlText(textIn(attributes, "username") ?? "")}`),
  ...["styled_span", "entity_reference", "transclusion"].map((type) => createStripRule(ruleFor(type, ENEX))),
  createRoamComponentRule(ENEX, "Roam query stripped — cannot execute in ENML", writeBox),
];

function writeItem(text: string, attributes: AnnotationAttributes): string {
  // With the label "2.2", "<p>x</p>" becomes "<li><p>2.2 x</p></li>" and a bare "x" becomes
  // "<li>2.2 x</li>". Set before the <p>, the label would stand on a line above the text.
  const mark = markOf(attributes);
  // It stands in the first line of its item.
  return `<li>${mark && text.startsWith("<p>") ? `<p>${mark}${text.slice("<p>".length)}` : mark + text}</li>`;
}

/**
 * Serves list items and Roam components alike. The boolean is written out as "true" or "false".
 */
function writeBox(isDone: boolean): string {
  return `<en-todo checked="${isDone}"/>`;
}

/** What a list doesn't show by itself. */
function markOf(attributes: AnnotationAttributes): string {
  // A missing isChecked counts as open. A checkbox returns here, so a label beside it isn't
  // written.
  if (attributes.markerType === "checkbox") return writeBox(attributes.isChecked === true);
  const label = textIn(attributes, "label");
  // The space at the end parts the label from the text: "2.2" gives "2.2 ", and a label that
  // noteLabelIn recognises gets a colon, as in "iv: ".
  return label ? escapeXmlText(`${label}${noteLabelIn(attributes) ? ":" : ""} `) : "";
}

function writeLink(text: string, url: string | undefined): string {
  if (url === undefined) return text;
  // A link without text shows its address, which is escaped as text there and as an attribute in
  // href.
  return `<a href="${escapeHref(url)}">${text || escapeXmlText(url)}</a>`;
}

/** Files of the vault come with the note, pictures of the web stay where they are. */
function writeMedia(
  text: string,
  attributes: AnnotationAttributes,
  { findTarget }: TransformContext,
): string {
  // Without a source the lookup runs on "". Unless that finds a file, the result is a label in
  // brackets.
  const source = textIn(attributes, "src") ?? "";
  const target = findTarget({ link: source });
  if (target?.kind === "file") {
    // extname gives ".png", and slice takes the dot off before the type is looked up. The type
    // stated in the attributes goes first, and the general binary type stands in when neither is
    // known.
    const type = textIn(attributes, "mime_type") ?? mimeTypeOfExtension(extname(target.storedName).slice(1));
    const hash = writeTarget(target, ENEX);
    return `<en-media type="${escapeAttribute(type ?? "application/octet-stream")}" hash="${hash}"/>`;
  }
  // The first of these that is present names the file, so a description goes before a file name.
  const name = textIn(attributes, "alt", "filename", "title");
  // The name is raw and gets escaped; the text is markup already and isn't.
  const label = name === undefined ? text || "media" : escapeXmlText(name);
  // What is neither a file of the vault nor on the web can't be reached from the note, so "a.pdf"
  // is written as "[a.pdf]".
  if (!/^https?:\/\//i.test(source)) return `[${label}]`;
  // Sound, video and documents of the web become links, as <img> can show just pictures.
  if (mediaKindIn(attributes) !== "image") return writeLink(label, source);
  // alt takes the raw name and not the label, which would be escaped twice: "a & b" would show as
  // "a &amp; b".
  return `<img src="${escapeHref(source)}" alt="${escapeAttribute(name ?? "")}"/>`;
}

/**
 * The title gets a line of its own above the text, and without one no empty line is left.
 */
function writeTitled(text: string, attributes: AnnotationAttributes): string {
  const title = textIn(attributes, "title");
  return `<blockquote>${title ? `<div><strong>${escapeXmlText(title)}</strong></div>` : ""}${text}</blockquote>`;
}
