/*
 * Builds transform rules from a few parts, so that a list of rules states just what differs. The
 * factories join the children, which are rendered already, into one text. They differ in what they
 * do with it: put fixed strings around it, hand it to a render function with the attributes or
 * with the whole annotation and context, or return it as it is. Defaults stand before the parts of
 * the caller and give way to them, while transform comes last and can't be replaced.
 */
import type { TransformContext } from "./transform-context.ts";
import type {
  AnnotationAttributes,
  TransformAnnotation,
  TransformOutput,
  TransformRule,
} from "./transform-rule.ts";

type RuleBasics = Pick<TransformRule, "id" | "annotationType" | "targetFormat"> &
  Partial<Pick<TransformRule, "recoveryHint" | "description" | "groups" | "suppressWhenDisabled">>;
/**
 * These three are stated together, so a rule can't give a loss without its score.
 */
type RuleLoss = Pick<TransformRule, "lossiness" | "lossinessScore" | "reversibility">;

const NO_LOSS: RuleLoss = { lossiness: "LOSSLESS", lossinessScore: 0, reversibility: "PERFECT" };

export type WrapRuleParts = RuleBasics & Partial<RuleLoss> & { prefix: string; suffix: string };

export function createWrapRule({ prefix, suffix, ...rule }: WrapRuleParts): TransformRule {
  return {
    ...NO_LOSS,
    description: `Wrap with ${prefix}...${suffix}`,
    groups: ["formatting"],
    ...rule,
    // With prefix "<em>", suffix "</em>" and the children "a" and "b" this gives "<em>ab</em>".
    transform: (_annotation, children) => ({ output: prefix + children.join("") + suffix }),
  };
}

export type AttributeRuleParts = RuleBasics &
  RuleLoss & { render: (text: string, attributes: AnnotationAttributes) => string };

export function createAttributeRule({ render, ...rule }: AttributeRuleParts): TransformRule {
  return {
    description: `Attribute-based rule for ${rule.annotationType}`,
    groups: ["formatting"],
    ...rule,
    transform: ({ attributes }, children) => ({ output: render(children.join(""), attributes) }),
  };
}

export type ContextRuleParts = RuleBasics &
  RuleLoss & {
    /**
     * Returns a whole output and not a mere string, so a rule can add notes of its own.
     */
    render: (annotation: TransformAnnotation, text: string, context: TransformContext) => TransformOutput;
  };

export function createContextRule({ render, ...rule }: ContextRuleParts): TransformRule {
  return {
    description: `Context-aware rule for ${rule.annotationType}`,
    groups: ["advanced"],
    ...rule,
    transform: (annotation, children, context) => render(annotation, children.join(""), context),
  };
}

/**
 * NO_LOSS is spread after the parts of the caller here, so a passthrough rule reports no loss
 * whatever it is given.
 */
export function createPassthroughRule(rule: Omit<RuleBasics, "recoveryHint">): TransformRule {
  return {
    description: `Passthrough for ${rule.annotationType}`,
    groups: ["container"],
    ...rule,
    ...NO_LOSS,
    transform: (_annotation, children) => ({ output: children.join("") }),
  };
}

export function createStripRule(rule: RuleBasics & Partial<RuleLoss>): TransformRule {
  return {
    lossiness: "MINIMAL",
    lossinessScore: 0.15,
    reversibility: "PARTIAL",
    recoveryHint: "Annotation stripped, content preserved",
    description: `Strip ${rule.annotationType} for ${rule.targetFormat}`,
    groups: ["stripping"],
    ...rule,
    // The note names the type of the annotation at hand, which the tests show with its prefix, as
    // in "-kestrune-styled_span stripped for html".
    transform: ({ type }, children) => ({
      output: children.join(""),
      metadata: {
        originalAnnotationType: type,
        lossinessNotes: `Annotation ${type} stripped for ${rule.targetFormat}`,
      },
    }),
  };
}
