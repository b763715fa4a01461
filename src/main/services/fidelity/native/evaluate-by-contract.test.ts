/*
 * Checks the grading of an import from end to end, through `defineNativeEvaluator` and the
 * `evaluate` it returns. One definition and one set of evidence, in which everything arrived,
 * serve as the baseline, and the tests override only what they are about. The expected grades come
 * from statuses, caveats and caps together, so a changed rule in one of them can show up here.
 */
import { describe, expect, it } from "vitest";
import type { NativeCaveat } from "../../../../../shared/fidelity/native-evaluation.ts";
import { defineNativeEvaluator } from "./define-native-evaluator.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";
import type { NativeEvaluatorDefinition } from "./native-evaluator-definition.ts";
import { readCountAt } from "./source-counts.ts";

/**
 * "emails" names no requirement and so counts as required, while "replies" is optional; the tests
 * depend on this, as the same loss costs more in the first.
 */
const MAIL: NativeEvaluatorDefinition = {
  datasourceName: "mail",
  evaluatorId: "mail-native-quality",
  evaluatorVersion: "1.0.0",
  summary: "Counts mails and their replies.",
  sourceInventoryUnavailableCode: "MAIL_SOURCE_INVENTORY_UNAVAILABLE",
  sourceInventoryUnavailableMessage: "The evaluator needs the number of mails.",
  categories: [
    {
      id: "emails",
      label: "Emails",
      nativeFeature: "messages",
      normalizedRepresentation: "email blocks",
      normalizedKey: "emails",
      sourcePaths: ["totalEmails"],
      rationale: "Each message must arrive.",
      sourceCount: (analysis) => readCountAt(analysis, "totalEmails"),
    },
    {
      id: "replies",
      label: "Replies",
      nativeFeature: "answers",
      normalizedRepresentation: "references between blocks",
      normalizedKey: "replies",
      sourcePaths: ["totalReplies"],
      requirement: "optional",
      rationale: "Conversations stay readable.",
      sourceCount: (analysis) => readCountAt(analysis, "totalReplies"),
    },
  ],
  graduationChecklist: [],
};

/**
 * Ten of each on both sides and a kept source receipt: unchanged it earns an A, so a lower grade
 * is due to the override.
 */
const EVIDENCE: NativeEvaluationEvidence = {
  datasourceName: "mail",
  datastoreGuid: "store",
  operationCorrelationId: "operation",
  eventSequence: 3,
  eventPackagePath: "vault://datastores/store/events/3/metadata.json",
  pluginVersion: "2.1.0",
  reportSchemaVersion: "v1",
  pluginSourceAnalysis: { totalEmails: 10, totalReplies: 10 },
  report: null,
  normalizedCounts: { emails: 10, replies: 10 },
  hasSourceArtifactReceipt: true,
  warnings: [],
};

/**
 * Both overrides are shallow: a given `normalizedCounts` replaces the whole object, so a counter
 * left out there is missing rather than 10.
 */
function evaluate(
  evidence: Partial<NativeEvaluationEvidence>,
  definition: Partial<NativeEvaluatorDefinition> = {},
) {
  return defineNativeEvaluator({ ...MAIL, ...definition }).evaluate({ ...EVIDENCE, ...evidence });
}

const caveat = (severity: NativeCaveat["severity"]): NativeCaveat => ({
  code: "OLD_EXPORT",
  severity,
  message: "The export is old.",
});

describe("grading an import by its importer's counts", () => {
  // The grade can be lower than the statuses alone suggest. With all replies gone, the optional
  // category is only "degraded", which makes a B, but its own cap of C lowers the result. An
  // uncounted category is "unknown" and is capped at C too, even when optional.
  it.each([
    ["everything arrived", { emails: 10, replies: 10 }, ["passed", "passed"], "A"],
    ["one became several", { emails: 25, replies: 10 }, ["passed", "passed"], "A"],
    ["a mail is missing", { emails: 9, replies: 10 }, ["degraded", "passed"], "C"],
    ["all mails are missing", { emails: 0, replies: 10 }, ["failed", "passed"], "D"],
    ["a reply is missing", { emails: 10, replies: 9 }, ["passed", "degraded"], "B"],
    ["all replies are missing", { emails: 10, replies: 0 }, ["passed", "degraded"], "C"],
    ["replies were not counted", { emails: 10 }, ["passed", "unknown"], "C"],
  ])("%s", (_, normalizedCounts, statuses, grade) => {
    const result = evaluate({ normalizedCounts });

    expect(result.categoryResults.map(({ status }) => status)).toEqual(statuses);
    expect(result.grade).toBe(grade);
  });

  it("says which count is short, and by how much", () => {
    expect(evaluate({ normalizedCounts: { emails: 9, replies: 10 } })).toMatchObject({
      importId: "operation",
      verdict: "degraded",
      summary: "Import completed with material degradation in supported native elements.",
      caveats: [
        {
          code: "NATIVE_COUNT_MISMATCH",
          severity: "limits_trust",
          categoryId: "mail.emails",
          message: "Emails count is lower after normalization.",
          details: { sourceCount: 10, normalizedCount: 9 },
        },
      ],
    });
  });

  it("passes what the source doesn't have", () => {
    // The counts sit one level deeper here, under `sourceAnalysis`, and are still found. Zero is a
    // count, not a missing one, so the import is graded, and 0 of 0 passes.
    const result = evaluate({
      pluginSourceAnalysis: { sourceAnalysis: { totalEmails: 0, totalReplies: 0 } },
      normalizedCounts: { emails: 0, replies: 0 },
    });
    expect(result).toMatchObject({ grade: "A", caveats: [] });
  });

  it("gives no A where nothing was kept that the counts could be checked with", () => {
    // Both categories pass, as 10 of 10 arrived; the B is only the cap put on a source analysis
    // without a receipt.
    const result = evaluate({ hasSourceArtifactReceipt: false });
    expect(result.grade).toBe("B");
    expect(result.categoryResults.map(({ gradeCap }) => gradeCap)).toEqual(["B", "B"]);
  });

  it("lets a caveat of the datasource cost the A only where it limits trust", () => {
    // This caveat comes from the definition, not from a category, and brings no cap; its severity
    // alone decides between A and B.
    const withCaveat = (severity: NativeCaveat["severity"]) =>
      evaluate({}, { caveats: () => [caveat(severity)] });
    expect(withCaveat("informational").grade).toBe("A");
    expect(withCaveat("limits_trust").grade).toBe("B");
  });

  it("shows an unsupported category without judging it", () => {
    const categories = MAIL.categories.map((category) => ({
      ...category,
      requirement: "unsupported" as const,
    }));
    // Neither the 0 emails nor the absent count of replies matters, because the requirement is
    // looked at before the counts.
    const result = evaluate({ normalizedCounts: { emails: 0 } }, { categories });
    expect(result).toMatchObject({ grade: "A", caveats: [] });
    expect(result.categoryResults[0]).toMatchObject({ status: "unsupported", sourceCount: 10 });
  });

  it.each([
    [
      "the vault could not be counted",
      { normalizedCounts: null },
      "Normalized output counters were not available for this Mail import.",
      "NORMALIZED_COUNTERS_UNAVAILABLE",
    ],
    [
      "the importer counted nothing",
      { pluginSourceAnalysis: { version: "3" } },
      "Source inventory was not available for this Mail import.",
      "MAIL_SOURCE_INVENTORY_UNAVAILABLE",
    ],
  ])("gives no grade when %s", (_, evidence, summary, code) => {
    // `displayName` makes the summaries say "Mail"; without it they would say "mail", the
    // datasource's name.
    expect(evaluate(evidence, { displayName: "Mail" })).toMatchObject({
      grade: null,
      verdict: "not_evaluated",
      evaluatorActivation: "graduated",
      summary,
      categoryResults: [],
      caveats: [{ code, severity: "limits_trust" }],
    });
  });

  it("trusts a datasource's own way to its counts as far as their provenance goes", () => {
    const result = evaluate(
      { pluginSourceAnalysis: { emailsProcessed: 10 } },
      {
        categoryPrefix: "post",
        // The categories don't read `emailsProcessed`, so this function maps it to the key they do
        // read. 10 of 10 emails pass, and so do 10 replies against 0, which leaves the
        // self-reported provenance as the only reason for the B.
        findSource: ({ emailsProcessed }) => ({
          analysis: { totalEmails: emailsProcessed, totalReplies: 0 },
          provenance: "plugin_self_report",
        }),
      },
    );
    expect(result.grade).toBe("B");
    expect(result.categoryResults[0]?.categoryId).toBe("post.emails");
    expect(result.evidenceRefs[0]?.label).toBe("Plugin self-report counters");
  });
});
