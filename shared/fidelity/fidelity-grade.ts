/*
 * Turns a score into a letter grade by fixed lower bounds.
 */
import { z } from "zod";

/**
 * Must run from best to worst: `gradeToTell` takes the last match as the worse grade.
 */
export const FIDELITY_GRADES = ["A", "B", "C", "D"] as const;
export const FidelityGradeSchema = z.enum(FIDELITY_GRADES);
export type FidelityGrade = z.infer<typeof FidelityGradeSchema>;

/** The best band comes first; what reaches none is a "D". */
export const FIDELITY_GRADE_THRESHOLDS = [
  { grade: "A", minimum: 0.95 },
  { grade: "B", minimum: 0.8 },
  { grade: "C", minimum: 0.5 },
] as const satisfies readonly { grade: FidelityGrade; minimum: number }[];

export function gradeOfScore(score: number): FidelityGrade {
  // Bounds are inclusive: 0.8 is a "B", 0.79 a "C", and NaN a "D".
  return FIDELITY_GRADE_THRESHOLDS.find(({ minimum }) => score >= minimum)?.grade ?? "D";
}
