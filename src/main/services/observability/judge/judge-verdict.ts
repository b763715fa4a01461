/*
 * Turns a judge's reply into a checked verdict. The text is parsed into dimension scores, whose
 * mean is then mapped to a letter. Where no usable reply came, a verdict of the same shape with
 * score 0 takes its place, so callers handle one type.
 */
import { z } from "zod";
import type { Rubric } from "./rubrics.ts";

const DimensionScoresSchema = z.record(
  z.string(),
  z.object({ score: z.number().min(0).max(1), rationale: z.string() }),
);
export type DimensionScores = z.infer<typeof DimensionScoresSchema>;

const JudgeResponseSchema = z.object({ dimensions: DimensionScoresSchema, overall_rationale: z.string() });

export const AgentEvalJudgeOutputSchema = z.object({
  /** The mean of the dimensions. */
  score: z.number().min(0).max(1),
  grade: z.enum(["A", "B", "C", "D", "F"]),
  dimensions: DimensionScoresSchema,
  /** The judge's summary, or why there is none. */
  overall_rationale: z.string(),
});
export type JudgeVerdict = z.infer<typeof AgentEvalJudgeOutputSchema>;

/**
 * Stops at the first closing fence, and the s flag lets the dot cross line breaks.
 */
const FENCED = /```(?:json)?(.*?)```/s;
/**
 * Lower bounds that belong to their grade. scoreToGrade takes the first that fits, so they must
 * stay in descending order.
 */
const LOWEST_SCORES = { A: 0.9, B: 0.8, C: 0.7, D: 0.6 } as const;

/** Fails for anything but the JSON that was asked for, although models like to wrap it. */
export function parseJudgeResponse(text: string): z.infer<typeof JudgeResponseSchema> {
  const reply = text.trim();
  const fenced = FENCED.exec(reply)?.[1]?.trim();
  const start = reply.indexOf("{");
  const end = reply.lastIndexOf("}");
  // A fenced block comes first, then the span from the first brace to the last, then the whole
  // reply, which JSON.parse may reject.
  const json = fenced ?? (start >= 0 && end > start ? reply.slice(start, end + 1) : reply);
  try {
    return JudgeResponseSchema.parse(JSON.parse(json));
  } catch (cause) {
    // Broken JSON and a wrong shape, such as a score of 1.2, end in the same message; the cause
    // keeps the difference.
    throw new Error("What the model replied is no grade. Another model may give one.", { cause });
  }
}

export function aggregateDimensions(dimensions: DimensionScores): number {
  const scores = Object.values(dimensions).map(({ score }) => score);
  // Without dimensions the divisor is 1, so the mean is 0 and not NaN.
  const mean = scores.reduce((sum, score) => sum + score, 0) / Math.max(1, scores.length);
  // Sums of decimals can miss the next grade by a hair.
  return Number(mean.toFixed(9));
}

export function scoreToGrade(score: number): JudgeVerdict["grade"] {
  const grades = Object.keys(LOWEST_SCORES) as (keyof typeof LOWEST_SCORES)[];
  return grades.find((grade) => score >= LOWEST_SCORES[grade]) ?? "F";
}

export function buildParseFailureFallback(
  { dimensions }: Pick<Rubric, "dimensions">,
  reason: string,
): JudgeVerdict {
  const rationale = "Judge response was unparseable — see overall_rationale.";
  return {
    score: 0,
    grade: "F",
    dimensions: Object.fromEntries(dimensions.map(({ name }) => [name, { score: 0, rationale }])),
    overall_rationale: `judge-parse-failed: ${reason}`,
  };
}
