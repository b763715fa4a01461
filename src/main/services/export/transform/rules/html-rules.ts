import { escapeAttribute, escapeHref } from "../escape-xml.ts";
import { markTag, withoutTags } from "../marked-tags.ts";
import { toMediaTarget } from "../media-target.ts";
import { createAttributeRule, createContextRule } from "../rule-families.ts";
import type { AnnotationAttributes, TransformRule } from "../transform-rule.ts";
import { createEntityReferenceRule } from "./entity-reference-rule.ts";
import { NO_LOSS, ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";
import { createTextRules } from "./text-rules.ts";

export const HTML_RULES: readonly TransformRule[] = [
  ...createTextRules("html"),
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
  const source = escapeAttribute(toMediaTarget((textIn(attributes, "src") ?? "").trim()));
  const { alt } = attributes;
  const label = escapeAttribute(typeof alt === "string" ? alt : withoutTags(text) || "media");
  const [kind] = /^(?:video|audio)\b/.exec(textIn(attributes, "type", "mediaType") ?? "") ?? [];
  return markTag(
    kind ? `<${kind} src="${source}" controls>${label}</${kind}>` : `<img src="${source}" alt="${label}">`,
  );
}
