/*
 * Writes annotated text in Roam's own syntax: paired signs for bold and other styles, double
 * brackets for pages, double parentheses for blocks and curly braces for components. The shared
 * text rules come first, with Roam's checkboxes put in, and the rules for what Roam writes in its
 * own way follow them. Links and media ask the context for their target and fall back to what the
 * attributes or the text give. Transclusions and tags prefer the original content on a round trip.
 */
import { fenceCode } from "../../../../features/import-v2/shared/markdown/fence-code.ts";
import { parseInternalAddress } from "../internal-address.ts";
import { createAttributeRule, createContextRule, createWrapRule } from "../rule-families.ts";
import type { TransformContext } from "../transform-context.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { writeTarget } from "../write-target.ts";
import { findNamedNote, isNameOf } from "./named-note.ts";
import { linkIn, mediaKindIn, NO_LOSS, quoteForRoam, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";
import { createTextRules, TEXT_SIGNS } from "./text-rules.ts";

const ROAM = "roam-json";
const SIGNS = { strong: "**", emphasis: "__", delete: "~~", highlight: "^^", code_inline: "`" };

const rule = (type: string, render: (text: string, attributes: AnnotationAttributes) => string) =>
  createAttributeRule({ ...ruleFor(type, ROAM), ...NO_LOSS, render });

/**
 * Ids are built from type and format, so a type such as "link" stands here twice as
 * "link-to-roam-json": first from the text rules, then in Roam's own form.
 */
export const ROAM_RULES: readonly TransformRule[] = [
  ...createTextRules(ROAM, { ...TEXT_SIGNS, done: "{{[[DONE]]}}", open: "{{[[TODO]]}}" }),
  ...Object.entries(SIGNS).map(([type, sign]) =>
    createWrapRule({ ...ruleFor(type, ROAM), prefix: sign, suffix: sign }),
  ),
  ...["fence", "code_block"].map((type) =>
    rule(type, (code, attributes) => fenceCode(code, textIn(attributes, "language", "info") ?? "")),
  ),
  rule("blockquote", quoteForRoam),
  createContextRule({
    ...ruleFor("link", ROAM),
    ...NO_LOSS,
    render: ({ attributes }, text, context) => ({ output: writeLink(text, attributes, context) }),
  }),
  createContextRule({
    ...ruleFor("media", ROAM),
    ...SMALL_LOSS,
    groups: ["media"],
    // A target that isn't a file leaves the address as the source wrote it, and without an address
    // the bare name remains. "image/png" or a missing type gives "![name](address)", "video/mp4"
    // gives "[name](address)".
    render: ({ attributes }, text, { findTarget }) => {
      const link = (textIn(attributes, "src") ?? "").trim();
      const target = findTarget({ link });
      const address = target?.kind === "file" ? writeTarget(target, ROAM) : link;
      const name = textIn(attributes, "alt", "filename") ?? text;
      const sign = mediaKindIn(attributes) === "image" ? "!" : "";
      return { output: address === "" ? name : `${sign}[${name}](${address})` };
    },
  }),
  rule("date", (text, attributes) => textIn(attributes, "originalSyntax") ?? text),
  rule("roam_component", (text, attributes) => text || `{{${textIn(attributes, "componentName") ?? ""}}}`),
  createContextRule({
    ...ruleFor("transclusion", ROAM),
    ...SMALL_LOSS,
    render: ({ attributes }, text, context) => {
      // A kept original is used even when it is empty, as null alone means that there is none.
      const original = context.isRoundTrip() ? context.getOriginalContent() : null;
      if (original !== null) return { output: original };
      const address = parseInternalAddress(attributes.target);
      // The uid attribute wins over a block address in the target. With the uid "abc", an embed
      // becomes "{{[[embed]]: ((abc))}}" and anything else "((abc))".
      const uid = textIn(attributes, "uid") ?? (address?.kind === "block" ? address.id : undefined);
      if (uid !== undefined) {
        const isEmbed = attributes.transclusionType === "embed" || text.startsWith("{{");
        return { output: isEmbed ? `{{[[embed]]: ((${uid}))}}` : `((${uid}))` };
      }
      const name = text || (address?.id ?? textIn(attributes, "target") ?? "");
      const lossinessNotes = "Transclusion rendered as page reference; embedding lost";
      return { output: `[[${name}]]`, metadata: { lossinessNotes } };
    },
  }),
  createContextRule({
    ...ruleFor("roam_tag", ROAM),
    ...NO_LOSS,
    render: ({ attributes }, _text, context) => {
      const original = context.isRoundTrip() ? context.getOriginalContent() : null;
      if (original !== null) return { output: original };
      // One leading "#" is dropped because it is put back below. "#big plan", marked as several
      // words, becomes "#[[big plan]]", since a bare hashtag would end at the blank; "#idea" stays
      // "#idea".
      const tag = (textIn(attributes, "tag") ?? "").replace(/^#/, "");
      const { format, linked, isMultiWord } = attributes;
      if (format === "page-ref") return { output: `[[${tag}]]` };
      return {
        output:
          format === "hash-page-ref" || linked === true || isMultiWord === true ? `#[[${tag}]]` : `#${tag}`,
      };
    },
  }),
];

/** Roam finds pages by their titles, also those that nobody has written yet. */
function writeLink(text: string, attributes: AnnotationAttributes, { findTarget }: TransformContext): string {
  const link = textIn(attributes, "url") ?? "";
  // Files, addresses and blocks have forms of their own and return first. What is left is written
  // as a page, or as bare text if no name is found.
  const target = findTarget(linkIn(attributes, text));
  if (target?.kind === "file") return `[${text}](${writeTarget(target, ROAM)})`;
  if (target?.kind === "address") return target.address === text ? text : `[${text}](${target.address})`;
  // The outer parentheses belong to the link, the two inner pairs to the block reference.
  if (target?.kind === "block") return `[${text}](((${target.uid})))`;
  const address = parseInternalAddress(link);
  const name = findNamedNote(attributes) ?? (address?.kind === "page" ? address.id : undefined);
  // An address can have the name in small letters.
  const page = target?.title ?? (name !== undefined && isNameOf(name, text) ? text : name);
  if (page === undefined) return text;
  // The text "Plan" for the page "Plan" gives "[[Plan]]", while "my plan" gives "[my
  // plan]([[Plan]])" and so keeps the words of the writer.
  return page === text ? `[[${page}]]` : `[${text}]([[${page}]])`;
}
