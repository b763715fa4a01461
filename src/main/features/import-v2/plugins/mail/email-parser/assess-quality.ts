/*
 * Turns the measurements of a mail and the errors and warnings of its run into a score, a list of
 * issues and a list of advice. The score is a weighted mean of four quality metrics. Issues repeat
 * each error and warning one by one, while the advice names each kind of trouble at most once.
 */
import type { MeasuredContent, RunProblems } from "./measure-content.ts";
import type { EmailIssue, QualityAssessment } from "./parsed-email.ts";

/**
 * The issue and the advice both compare strictly, so a score of exactly 80 raises neither.
 */
const LOW_ACCESSIBILITY = 80;
const HIGH_COMPLEXITY = 0.8;
const MANY_IMAGES = 10;

export function assessQuality(measured: MeasuredContent, problems: RunProblems): QualityAssessment {
  // The weights 3, 2, 2 and 3 add up to 10, which keeps the result on the scale of the scores:
  // 100, 25, 100 and 100 give (300 + 50 + 200 + 300) / 10 = 85.
  const { structureScore, accessibilityScore, completenessScore, securityScore } = measured.qualityMetrics;
  return {
    // Whole numbers first: 0.3 times a score may end just below a half.
    overallScore: Math.round(
      (3 * structureScore + 2 * accessibilityScore + 2 * completenessScore + 3 * securityScore) / 10,
    ),
    issues: listIssues(accessibilityScore, problems),
    recommendations: recommend(measured, problems),
  };
}

function listIssues(accessibilityScore: number, { errors, warnings }: RunProblems): EmailIssue[] {
  const issues: EmailIssue[] = [];
  for (const description of errors) {
    const suggestion = "Review and fix structural errors in the HTML";
    issues.push({ type: "structure", severity: "high", description, suggestion });
  }
  for (const description of warnings) {
    const suggestion = "Consider optimizing plugin configuration";
    issues.push({ type: "performance", severity: "medium", description, suggestion });
  }
  if (accessibilityScore < LOW_ACCESSIBILITY) {
    issues.push({
      type: "accessibility",
      severity: "medium",
      description: "Low accessibility score detected",
      suggestion: "Add alt text to images and improve semantic structure",
    });
  }
  return issues;
}

function recommend(
  { contentMetrics, qualityMetrics }: MeasuredContent,
  { errors, warnings }: RunProblems,
): string[] {
  const advice: [boolean, string][] = [
    [errors.length > 0, "Fix structural errors to improve parsing reliability"],
    [warnings.length > 0, "Review plugin configuration to reduce warnings"],
    [
      contentMetrics.complexityScore > HIGH_COMPLEXITY,
      "Consider simplifying the email structure for better performance",
    ],
    [
      contentMetrics.imageCount > MANY_IMAGES,
      "High number of images detected - consider optimizing for email clients",
    ],
    [
      qualityMetrics.accessibilityScore < LOW_ACCESSIBILITY,
      "Improve accessibility by adding alt text to images",
    ],
  ];
  return advice.filter(([applies]) => applies).map(([, text]) => text);
}
