/*
 * Gives class-based Markdown rules their shared fields, so that a subclass passes its type,
 * description and group to the constructor and supplies only `transform`. The id, type and format
 * come from `ruleFor`, as they do for the rules made by factories.
 */
import type { TransformContext } from "../transform-context.ts";
import type { TransformAnnotation, TransformOutput, TransformRule } from "../transform-rule.ts";
import { NO_LOSS, ruleFor } from "./rule-basics.ts";

interface MarkdownRuleParts {
  readonly type: string;
  readonly description: string;
  readonly group: string;
}

/** A rule that has more to say than one line of code. */
export abstract class MarkdownRule implements TransformRule {
  readonly id: string;
  readonly annotationType: string;
  readonly targetFormat: string;
  /**
   * These values describe the rule as a whole. A single result that loses something says so in the
   * `metadata` that `transform` returns.
   */
  readonly lossiness = NO_LOSS.lossiness;
  readonly lossinessScore = NO_LOSS.lossinessScore;
  readonly reversibility = NO_LOSS.reversibility;
  readonly description: string;
  readonly groups: readonly string[];

  constructor({ type, description, group }: MarkdownRuleParts) {
    const { id, annotationType, targetFormat } = ruleFor(type, "markdown");
    this.id = id;
    this.annotationType = annotationType;
    this.targetFormat = targetFormat;
    this.description = description;
    this.groups = [group];
  }

  abstract transform(
    annotation: TransformAnnotation,
    children: readonly string[],
    context: TransformContext,
  ): TransformOutput;
}
