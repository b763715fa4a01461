import { fenceCode } from "../../../../features/import-v2/shared/markdown/fence-code.ts";
import { parseInternalAddress } from "../internal-address.ts";
import { toMediaTarget } from "../media-target.ts";
import { createAttributeRule, createContextRule, createWrapRule } from "../rule-families.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { findNamedNote } from "./linked-page.ts";
import { NO_LOSS, quoteForRoam, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";
import { createTextRules, TEXT_SIGNS } from "./text-rules.ts";

const ROAM = "roam-json";
const SIGNS = { strong: "**", emphasis: "__", delete: "~~", highlight: "^^", code_inline: "`" };

const rule = (type: string, render: (text: string, attributes: AnnotationAttributes) => string) =>
  createAttributeRule({ ...ruleFor(type, ROAM), ...NO_LOSS, render });

export const ROAM_RULES: readonly TransformRule[] = [
  ...createTextRules(ROAM, { ...TEXT_SIGNS, done: "{{[[DONE]]}}", open: "{{[[TODO]]}}" }),
  ...Object.entries(SIGNS).map(([type, sign]) =>
    createWrapRule({ ...ruleFor(type, ROAM), prefix: sign, suffix: sign }),
  ),
  ...["fence", "code_block"].map((type) =>
    rule(type, (code, attributes) => fenceCode(code, textIn(attributes, "language", "info") ?? "")),
  ),
  rule("blockquote", quoteForRoam),
  rule("link", writeLink),
  createAttributeRule({
    ...ruleFor("media", ROAM),
    ...SMALL_LOSS,
    groups: ["media"],
    render: (text, attributes) => {
      const source = toMediaTarget((textIn(attributes, "src") ?? "").trim());
      return `![${textIn(attributes, "alt", "filename") ?? text}](${source})`;
    },
  }),
  rule("date", (text, attributes) => textIn(attributes, "originalSyntax") ?? text),
  rule("roam_component", (text, attributes) => text || `{{${textIn(attributes, "componentName") ?? ""}}}`),
  createContextRule({
    ...ruleFor("transclusion", ROAM),
    ...SMALL_LOSS,
    render: ({ attributes }, text, context) => {
      const original = context.isRoundTrip() ? context.getOriginalContent() : null;
      if (original !== null) return { output: original };
      const address = parseInternalAddress(attributes.target);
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

function writeLink(text: string, attributes: AnnotationAttributes): string {
  const name = findNamedNote(attributes);
  if (name) return name === text ? `[[${name}]]` : `[${text}]([[${name}]])`;
  const url = textIn(attributes, "url");
  if (url === undefined || url === text) return text;
  const address = parseInternalAddress(url);
  if (!address) return `[${text}](${url})`;
  if (address.kind === "block") return `[${text}](((${address.id})))`;
  const isName = text.toLowerCase().replace(/\s+/g, "-") === address.id.toLowerCase();
  return isName ? `[[${text}]]` : `[${text}]([[${address.id}]])`;
}
