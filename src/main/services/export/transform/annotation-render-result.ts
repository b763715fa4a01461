import type { LossinessLevel, ReversibilityLevel } from "../working-database/loss-levels.ts";

export interface AnnotationNote {
  readonly code: string;
  readonly message: string;
}

/** The text of a block in the target format, with what was lost. */
export interface AnnotationRenderResult {
  readonly output: string;
  /** The one rule that wrote it, or "composite" for several. */
  readonly ruleId: string;
  readonly lossinessLevel: LossinessLevel;
  /** From 0 to 1. */
  readonly lossinessScore: number;
  readonly reversibility: ReversibilityLevel;
  readonly recoveryHint?: string;
  readonly notes: readonly AnnotationNote[];
}

export function toLossinessLevel(score: number): LossinessLevel {
  if (score === 0) return "LOSSLESS";
  if (score <= 0.2) return "MINIMAL";
  if (score <= 0.5) return "MODERATE";
  return score <= 0.8 ? "SIGNIFICANT" : "DESTRUCTIVE";
}

export function toReversibility(score: number): ReversibilityLevel {
  if (score === 0) return "PERFECT";
  if (score <= 0.2) return "HIGH";
  return score <= 0.5 ? "PARTIAL" : "MINIMAL";
}
