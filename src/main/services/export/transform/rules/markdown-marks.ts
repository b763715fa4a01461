/*
 * Writes marks and other inline parts as Markdown, mostly from small tables that pair an
 * annotation type with its sign or tag. Where Markdown has no sign of its own, HTML tags are used.
 * Signs and code need care at their edges, which `emphasize` and `writeInlineCode` take, and
 * citations borrow the link writer from the link rules.
 */
import { toMarkdownTarget } from "../escape-markdown.ts";
import {
  createAttributeRule,
  createPassthroughRule,
  createStripRule,
  createWrapRule,
} from "../rule-families.ts";
import type { TransformRule } from "../transform-rule.ts";
import { writeMarkdownLink } from "./markdown-links.ts";
import { NO_LOSS, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";

const MARKDOWN = "markdown";
/**
 * The same sign goes on both sides of the words.
 */
const SIGNS = { strong: "**", emphasis: "*", delete: "~~" };
const TAGS = { highlight: "mark", subscript: "sub", underline: "u" };

export const MARKDOWN_MARK_RULES: readonly TransformRule[] = [
  ...Object.entries(SIGNS).map(([type, sign]) =>
    createAttributeRule({ ...ruleFor(type, MARKDOWN), ...NO_LOSS, render: (text) => emphasize(text, sign) }),
  ),
  ...Object.entries(TAGS).map(([type, tag]) =>
    createWrapRule({ ...ruleFor(type, MARKDOWN), prefix: `<${tag}>`, suffix: `</${tag}>` }),
  ),
  createAttributeRule({
    ...ruleFor("superscript", MARKDOWN),
    ...NO_LOSS,
    // A raised footnote number becomes a reference. Its label has to equal the `footnote` of the
    // list item that holds the note, since that item begins with `[^label]:`.
    render: (text, { footnote }) => (typeof footnote === "string" ? `[^${footnote}]` : `<sup>${text}</sup>`),
  }),
  createAttributeRule({ ...ruleFor("code_inline", MARKDOWN), ...NO_LOSS, render: writeInlineCode }),
  createAttributeRule({ ...ruleFor("hardbreak", MARKDOWN), ...NO_LOSS, render: () => "\\\n" }),
  createAttributeRule({
    ...ruleFor("footnote", MARKDOWN),
    ...NO_LOSS,
    render: (text, attributes) => `[^${textIn(attributes, "id", "label", "identifier") ?? text}]`,
  }),
  createAttributeRule({
    ...ruleFor("citation_marker", MARKDOWN),
    ...SMALL_LOSS,
    // A citation without an address is just its text. With one, the label falls back to the title
    // and at last to the address itself.
    render: (text, attributes) => {
      const url = textIn(attributes, "url");
      const shown = text || (textIn(attributes, "title", "displayText") ?? "");
      return url === undefined
        ? shown
        : writeMarkdownLink(shown || toMarkdownTarget(url), toMarkdownTarget(url));
    },
  }),
  ...["formula", "html_inline", "date", "file_path", "roam_attribute"].map((type) =>
    createPassthroughRule(ruleFor(type, MARKDOWN)),
  ),
  ...["tag", "hashtag", "roam_tag"].map((type) =>
    createAttributeRule({
      ...ruleFor(type, MARKDOWN),
      ...SMALL_LOSS,
      // The sign is removed before it is added, so `#tea` and `tea` both give `#tea`.
      render: (text, attributes) => text || `#${(textIn(attributes, "tag") ?? "").replace(/^#/, "")}`,
    }),
  ),
  createAttributeRule({
    ...ruleFor("mention", MARKDOWN),
    ...SMALL_LOSS,
    render: (text, attributes) => text || `@${(textIn(attributes, "username") ?? "").replace(/^@/, "")}`,
  }),
  createStripRule(ruleFor("styled_span", MARKDOWN)),
];

/** Blanks belong outside: a sign beside one means nothing. */
function emphasize(text: string, sign: string): string {
  // With `**`, the text ` a ` becomes ` **a** `. Text of blanks alone gets no signs, which would
  // otherwise show up as themselves.
  const words = text.trim();
  if (words === "") return text;
  const start = text.length - text.trimStart().length;
  return text.slice(0, start) + sign + words + sign + text.slice(start + words.length);
}

function writeInlineCode(code: string): string {
  if (code === "") return "";
  // The fence is one tick longer than the longest run within the code, so ``a``b`` needs three;
  // code without ticks gets one.
  const ticks = "`".repeat(1 + Math.max(0, ...Array.from(code.matchAll(/`+/g), ([run]) => run.length)));
  // Readers take one blank from each end if both ends have one and the code isn't all blanks, so a
  // further pair is added for them to take. A tick at either end needs the pair too, or it would
  // merge with the fence.
  const losesBlanks = code.startsWith(" ") && code.endsWith(" ") && code.trim() !== "";
  return losesBlanks || code.startsWith("`") || code.endsWith("`")
    ? `${ticks} ${code} ${ticks}`
    : ticks + code + ticks;
}
