/*
 * Turns annotations into HTML, where each rule gets the text of its children already rendered and
 * puts tags around it or replaces it. The tags written here pass through `markTag`, which belongs
 * with `withoutTags` and `withoutLinks`, so a new tag has to take the same way. Links take one of
 * two paths: outside addresses go through `writeLink`, which checks and escapes them, while places
 * within the export come from `writeTarget` and go straight to `toLink`. Media use both paths,
 * depending on where the file lies.
 */
import { canOpenAddress } from "../../../../../../shared/can-open-address.ts";
import { escapeAttribute } from "../escape-xml.ts";
import { markTag, withoutLinks, withoutTags } from "../marked-tags.ts";
import { createAttributeRule, createContextRule, createWrapRule } from "../rule-families.ts";
import type { TransformContext } from "../transform-context.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { writeTarget } from "../write-target.ts";
import { createEntityReferenceRule } from "./entity-reference-rule.ts";
import { readRoamTask } from "./roam-component-rule.ts";
import {
  cellTagIn,
  headingTagIn,
  linkIn,
  mediaKindIn,
  NO_LOSS,
  ruleFor,
  SMALL_LOSS,
  textIn,
} from "./rule-basics.ts";
import { createTextRules, TEXT_SIGNS } from "./text-rules.ts";

/**
 * For `pre`, code that begins with an empty line keeps it: `\na` becomes `<pre>\n\na</pre>`, and a
 * reader drops only the first of the two line ends.
 */
const wrap = (type: string, tag: string) =>
  createWrapRule({
    ...ruleFor(type, "html"),
    // Readers overlook a line end at the beginning of such an element.
    prefix: markTag(`<${tag}>${tag === "pre" ? "\n" : ""}`),
    suffix: markTag(`</${tag}>`),
  });

/**
 * The keys are annotation types and the values are tag names; each pair becomes one `wrap` rule
 * below.
 */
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
    // An empty heading writes no element at any depth, so the outline of the page gets no blank
    // entry.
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
      // The label may already hold tags, so they are taken off before its words help to find the
      // target.
      const target = context.findTarget(linkIn(attributes, withoutTags(text)));
      if (!target || target.kind === "block") return { output: text };
      // Only an outside address can stand in for an empty label. If `writeLink` refuses the
      // address, the label stays as plain text.
      if (target.kind === "address") return { output: writeLink(text || target.address, target.address) };
      return { output: toLink(text, writeTarget(target, "html")) };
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
    // `false` means an open task, so the check is against `undefined`; what is no task keeps the
    // text of its children.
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
  createContextRule({
    ...ruleFor("media", "html"),
    ...NO_LOSS,
    groups: ["media"],
    render: ({ attributes }, text, context) => ({ output: writeMedia(text, attributes, context) }),
  }),
  createContextRule({
    ...ruleFor("transclusion", "html"),
    ...SMALL_LOSS,
    render: ({ attributes }, text, context) => {
      // An unresolved target still shows something: the text of the children, or else the target
      // as it was written, with a note about the loss.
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

/** Some addresses could start programs, or hand a login to the computer that they name. */
function writeLink(text: string, address: string): string {
  // The check sees the raw address, before escaping changes it. A refused address leaves the text
  // without a link.
  return canOpenAddress(address) ? toLink(text, escapeAttribute(address)) : text;
}

/** A picture in the text may have become a link, too. */
function toLink(text: string, target: string): string {
  // `target` goes between the quotes unchanged, so callers must hand it over ready for an
  // attribute. HTML allows no link within a link, hence inner ones are taken out of the text.
  return markTag(`<a href="${target}">`) + withoutLinks(text) + markTag("</a>");
}

/** Whoever opens the page asks no other computer for anything: what lies elsewhere is only linked. */
function writeMedia(
  text: string,
  attributes: AnnotationAttributes,
  { findTarget }: TransformContext,
): string {
  const link = (textIn(attributes, "src") ?? "").trim();
  const target = findTarget({ link });
  const alt = attributes.alt ?? attributes.filename;
  // An `alt` that is an empty string counts as a name and stays empty; `filename` is considered
  // only when `alt` is null or undefined.
  const name = typeof alt === "string" ? alt : withoutTags(text) || "media";
  if (link === "") return `[${name}]`;
  const isFile = target?.kind === "file";
  // A `data:` address carries its content in itself, so it can be shown without a request. Any
  // other address outside the export becomes a link, which needs visible words even if the name is
  // empty.
  if (!isFile && !/^data:/i.test(link)) return writeLink(name || "media", link);
  const source = isFile ? writeTarget(target, "html") : escapeAttribute(link);
  const label = escapeAttribute(name);
  // Pictures, video and audio are shown in place. Of the other kinds, a file of the export gets a
  // link, and a `data:` address leaves only its name.
  const kind = mediaKindIn(attributes);
  if (kind === "image") return markTag(`<img src="${source}" alt="${label}">`);
  if (["video", "audio"].includes(kind)) {
    return markTag(`<${kind} src="${source}" controls>${label}</${kind}>`);
  }
  // Any other file would be shown as a broken picture.
  return isFile ? toLink(name, source) : name;
}
