import { escapeAttribute, escapeHref } from "../escape-xml.ts";
import { markTag, withoutTags } from "../marked-tags.ts";
import { toMediaTarget } from "../media-target.ts";
import { createAttributeRule, createContextRule, createWrapRule } from "../rule-families.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { createEntityReferenceRule } from "./entity-reference-rule.ts";
import { findLinkedFile, findLinkedPage, NOTE_ADDRESS, toPageTarget } from "./linked-page.ts";
import { readRoamTask } from "./roam-component-rule.ts";
import { cellTagIn, headingTagIn, NO_LOSS, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";
import { createTextRules, TEXT_SIGNS } from "./text-rules.ts";

const wrap = (type: string, tag: string) =>
  createWrapRule({
    ...ruleFor(type, "html"),
    // Readers overlook a line end at the beginning of such an element.
    prefix: markTag(`<${tag}>${tag === "pre" ? "\n" : ""}`),
    suffix: markTag(`</${tag}>`),
  });

const MARK_TAGS = {
  strong: "strong",
  emphasis: "em",
  delete: "del",
  underline: "u",
  highlight: "mark",
  superscript: "sup",
  subscript: "sub",
  code_inline: "code",
};

export const HTML_RULES: readonly TransformRule[] = [
  // There, the sign is raised.
  ...createTextRules("html", { ...TEXT_SIGNS, note: (label) => label }),
  ...["fence", "code_block"].map((type) => wrap(type, "pre")),
  ...Object.entries(MARK_TAGS).map(([type, tag]) => wrap(type, tag)),
  createContextRule({
    ...ruleFor("heading", "html"),
    ...NO_LOSS,
    render: ({ attributes }, text, { currentBlock }) => {
      // A text that is exported alone is the heading of its page.
      if (currentBlock.depth === 0 || text === "") return { output: text };
      const tag = headingTagIn(attributes);
      return { output: `${markTag(`<${tag}>`)}${text}${markTag(`</${tag}>`)}` };
    },
  }),
  createContextRule({
    ...ruleFor("link", "html"),
    ...NO_LOSS,
    render: ({ attributes }, text, context) => {
      const url = textIn(attributes, "url") ?? "";
      const page = findLinkedPage(url, withoutTags(text)) ?? findLinkedFile(url);
      if (page !== undefined && context.hasPage(page)) {
        return { output: writeLink(text, toPageTarget(context.getPagePath(page))) };
      }
      return { output: url === "" || NOTE_ADDRESS.test(url) ? text : writeLink(text || url, url) };
    },
  }),
  wrap("blockquote", "blockquote"),
  wrap("table", "table"),
  wrap("table_row", "tr"),
  createAttributeRule({
    ...ruleFor("table_cell", "html"),
    ...NO_LOSS,
    render: (text, attributes) => markTag(cellTagIn(attributes)) + text + markTag("</td>"),
  }),
  createAttributeRule({
    ...ruleFor("roam_component", "html"),
    ...SMALL_LOSS,
    render: (text, attributes) => {
      const isDone = readRoamTask(attributes);
      if (isDone === undefined) return text;
      return isDone ? "[x]" : "[ ]";
    },
  }),
  createAttributeRule({
    ...ruleFor("callout", "html"),
    ...NO_LOSS,
    render: (text, attributes) => {
      const title = textIn(attributes, "title");
      const heading = title === undefined ? "" : `${markTag("<strong>")}${title}${markTag("</strong>")}\n`;
      return `${markTag("<blockquote>")}${heading}${text}${markTag("</blockquote>")}`;
    },
  }),
  createAttributeRule({ ...ruleFor("media", "html"), ...NO_LOSS, groups: ["media"], render: writeMedia }),
  createContextRule({
    ...ruleFor("transclusion", "html"),
    ...SMALL_LOSS,
    render: ({ attributes }, text, context) => {
      const target = textIn(attributes, "target") ?? "";
      const { status, resolvedTarget, displayText } = context.resolveReference(target);
      if (status === "RESOLVED" && resolvedTarget) {
        return { output: writeLink(text || (displayText ?? target), resolvedTarget) };
      }
      const lossinessNotes = `Unresolved transclusion to '${target}'`;
      return { output: text || target, metadata: { lossinessNotes } };
    },
  }),
  createEntityReferenceRule("html", writeLink),
];

function writeLink(text: string, target: string): string {
  return `${markTag(`<a href="${escapeHref(target)}">`)}${text}${markTag("</a>")}`;
}

function writeMedia(text: string, attributes: AnnotationAttributes): string {
  const target = toMediaTarget((textIn(attributes, "src") ?? "").trim());
  const alt = attributes.alt ?? attributes.filename;
  const name = typeof alt === "string" ? alt : withoutTags(text) || "media";
  if (target === "") return `[${name}]`;
  const source = escapeAttribute(target);
  const label = escapeAttribute(name);
  const [kind = ""] = (textIn(attributes, "type", "mediaType", "mime_type") ?? "image").split("/", 1);
  if (kind === "image") return markTag(`<img src="${source}" alt="${label}">`);
  if (["video", "audio"].includes(kind)) {
    return markTag(`<${kind} src="${source}" controls>${label}</${kind}>`);
  }
  // Any other file would be shown as a broken picture.
  return markTag(`<a href="${escapeHref(target)}">${label}</a>`);
}
