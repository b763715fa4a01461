/*
 * Builds, for one target format, the rule that writes a named entity as a link through the
 * caller's `toLink`, or as plain text with a lossiness note when the context finds no target for
 * it.
 */
import { createContextRule } from "../rule-families.ts";
import type { TransformRule } from "../transform-rule.ts";
import { ruleFor, SMALL_LOSS, textIn } from "./rule-basics.ts";

/** What an answer names, such as a city or a product: a link where the target is known. */
export function createEntityReferenceRule(
  targetFormat: string,
  toLink: (text: string, target: string) => string,
): TransformRule {
  return createContextRule({
    ...ruleFor("entity_reference", targetFormat),
    ...SMALL_LOSS,
    render: ({ attributes }, text, context) => {
      const reference = textIn(attributes, "entityId") ?? text;
      const { status, resolvedTarget, displayText } = context.resolveReference(reference);
      // The resolver's own label wins, then the one in the annotation, then the text rendered from
      // the children.
      const shown = displayText ?? textIn(attributes, "displayText") ?? text;
      if (status === "RESOLVED" && resolvedTarget) return { output: toLink(shown, resolvedTarget) };
      const lossinessNotes = `Entity '${reference}' unresolved — rendered as text`;
      return { output: shown, metadata: { lossinessNotes } };
    },
  });
}
