import type { LossinessLevel, ReversibilityLevel } from "../working-database/loss-levels.ts";
import type { TransformContext } from "./transform-context.ts";

export type AnnotationAttributes = Readonly<Record<string, unknown>>;

/** A piece of annotated text as a rule gets it. */
export interface TransformAnnotation {
  /** Such as "-kestrune-media". */
  readonly type: string;
  readonly start: number;
  readonly end: number;
  readonly attributes: AnnotationAttributes;
  /** What it contains, in the target format already. */
  readonly text: string;
}

export interface TransformOutputMetadata {
  readonly originalAnnotationType?: string;
  /** What was lost, in words. */
  readonly lossinessNotes?: string;
  readonly lossinessCode?: string;
  /** Nothing is written because the rule is switched off. */
  readonly suppressed?: boolean;
  readonly ruleId?: string;
}

export interface TransformOutput {
  readonly output: string;
  readonly metadata?: TransformOutputMetadata;
}

/** How annotations of one type are written in one format, and what gets lost. */
export interface TransformRule {
  readonly id: string;
  readonly annotationType: string;
  readonly targetFormat: string;
  readonly lossiness: LossinessLevel;
  /** From 0 to 1. */
  readonly lossinessScore: number;
  readonly reversibility: ReversibilityLevel;
  /** How the lost structure can be got back. */
  readonly recoveryHint?: string;
  readonly description: string;
  /** The names by which a configuration switches several rules at once. */
  readonly groups: readonly string[];
  readonly enabledByDefault?: boolean;
  readonly priority?: number;
  /** Switched off, the rule leaves out the text, too. */
  readonly suppressWhenDisabled?: boolean;
  transform(
    annotation: TransformAnnotation,
    children: readonly string[],
    context: TransformContext,
  ): TransformOutput;
}

/** Which rules are in use. */
export interface TransformConfig {
  /** By the id of a rule. */
  readonly ruleOverrides?: Readonly<Record<string, boolean>>;
  readonly enableGroups?: readonly string[];
  readonly disableGroups?: readonly string[];
}
