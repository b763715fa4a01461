/*
 * Writes the two prompts of a grading call. The system prompt holds the rubric and the exact JSON
 * shape to reply in, and the user prompt holds the evidence of one run. The shape has to match
 * what parseJudgeResponse accepts, so a change to one calls for a change to the other.
 */
import type { RubricDimension } from "./rubrics.ts";
import type { RunEvidence, ToolOutcome } from "./run-evidence.ts";

export function buildJudgeSystemPrompt(rubricId: string, dimensions: readonly RubricDimension[]): string {
  const entries = dimensions.map(
    ({ name, description }, index) =>
      `${index + 1}. ${name}: ${description}\n   Score from 0.0 (fails completely) to 1.0 (perfect on this axis).`,
  );
  // The keys are the rubric's own dimension names, which the verdict then carries on. The scores
  // are placeholders in quotes, which is why the instruction below adds that each must be a
  // number.
  const shape = {
    dimensions: Object.fromEntries(
      dimensions.map(({ name }) => [name, { score: "<0.0 to 1.0>", rationale: "<one or two sentences>" }]),
    ),
    overall_rationale: "<one to three sentences tying the dimension scores together>",
  };
  return [
    "You are an impartial evaluator who scores an AI agent's run against a fixed rubric.",
    `RUBRIC: ${rubricId}`,
    ["DIMENSIONS:", ...entries].join("\n"),
    [
      "You will receive:",
      "- the question that the user first asked",
      "- the agent's final answer text",
      "- the sequence of tools that the agent invoked, with a summary of what each returned",
    ].join("\n"),
    "Score each dimension independently on the evidence, then give an overall rationale.",
    `Return strict JSON only, without markdown fences and without any text before or after it, in exactly this shape (each score a number):\n${JSON.stringify(shape, null, 2)}`,
    "Do not include an overall score: the caller computes it.",
  ].join("\n\n");
}

export function buildJudgeUserPrompt({ question, finalText, tools }: RunEvidence): string {
  const calls = tools.map((tool, index) => `${index + 1}. ${tool.name} — ${nameStatus(tool)}`);
  // Each part has a text for the case that nothing was recorded, so the judge doesn't meet a bare
  // heading.
  return [
    `USER QUESTION:\n${question || "(no recorded question)"}`,
    `TOOL SEQUENCE:\n${calls.join("\n") || "(agent invoked no tools)"}`,
    `AGENT FINAL ANSWER:\n${finalText || "(no final text produced)"}`,
  ].join("\n\n");
}

/**
 * The order decides: an error kind wins over an empty result, and that over the success flag. A
 * tool that succeeded but found nothing reads EMPTY, not OK.
 */
function nameStatus({ errorKind, empty, success }: ToolOutcome): string {
  if (errorKind) return `ERROR(${errorKind})`;
  if (empty) return "EMPTY";
  return success ? "OK" : "FAILED";
}
