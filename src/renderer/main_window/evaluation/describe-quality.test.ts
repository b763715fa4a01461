/*
 * Pins down how describeQuality turns a fidelity result into a verdict, counts, losses and
 * omissions. The helpers build partial results holding only what a case needs: measured makes one
 * compared dimension, while counted and graded make the evaluator's own tally. The cases go from
 * nothing compared, through counts alone, to a comparison that overrides the counts, and end with
 * the order of the losses.
 */
import { expect, it } from "vitest";
import type { FidelityAnalysisResult } from "../../../../shared/fidelity/fidelity-analysis-result.ts";
import { describeQuality } from "./describe-quality.ts";

/**
 * The cast lets a case leave out fields. "contacts" stands for what is told elsewhere, so a count
 * of that name must vanish from every expected result.
 */
const describe = (result: object) => describeQuality(result as FidelityAnalysisResult, "contacts");
const measured = (score: number, issues: readonly object[] = []) => ({ score, issues });
/**
 * More in the vault than in the source: 9 is capped to 4, so nothing counts as missing.
 */
const counted = { label: "Phone Numbers", sourceCount: 4, normalizedCount: 9, status: "passed" };
/**
 * Of the three categories only the first survives: Photos has a source count of 0, and Contacts
 * equals the name already told once lowercased.
 */
const graded = {
  grade: "A",
  categoryResults: [
    counted,
    { ...counted, label: "Photos", sourceCount: 0 },
    { ...counted, label: "Contacts" },
  ],
  caveats: [
    { code: "SOURCE_WARNINGS", message: "The importer reported warnings." },
    { code: "DETAILS_NOT_IMPORTED", message: "Photos are not imported." },
  ],
};

it("says nothing of what nobody could compare", () => {
  // With neither dimensions nor a native grade there is no verdict, and the whole description is
  // dropped rather than returned empty.
  expect(
    describe({ dimensions: null, nativeEvaluation: { grade: null, categoryResults: [] } }),
  ).toBeUndefined();
});

it("shows how many of the source's things are in the vault", () => {
  // Only the caveat whose code ends in _NOT_IMPORTED becomes an omission. Neither caveat counts as
  // a loss, or the verdict would read "but for a few things".
  expect(describe({ dimensions: null, nativeEvaluation: graded })).toEqual({
    verdict: { text: "Matches its source.", isFlaw: false },
    counts: [{ name: "Phone numbers", inSource: 4, inVault: 4 }],
    losses: [],
    omissions: ["Photos are not imported."],
  });
});

it("names what was counted and is missing, where the source itself was not compared", () => {
  // Only the status "unsupported" removes a category, so a degraded one is still counted, and 3 of
  // 4 makes a shortfall.
  const categoryResults = [{ ...counted, normalizedCount: 3, status: "degraded" }];
  expect(describe({ dimensions: null, nativeEvaluation: { grade: "C", categoryResults } })).toMatchObject({
    verdict: { isFlaw: true },
    losses: ["Phone numbers: 3 of 4 are in the vault."],
  });
});

it("goes by the comparison where that found a loss that no count shows", () => {
  const loss = { dimension: "textPreservation", severity: "high", record: "Trip" };
  const issues = [{ ...loss, description: 'Text loss in "Trip": ratio 0.100, overlap 10.0%' }];
  // The counts alone would earn an A. The measured 0.1 has to win over them.
  expect(
    describe({ dimensions: { textPreservation: measured(0.1, issues) }, nativeEvaluation: graded }),
  ).toMatchObject({
    verdict: { text: "Largely missing, or not as in its source.", isFlaw: true },
    losses: ["Some text of “Trip” is missing."],
  });
  // A score of 0.99 still grades as A, but one loss is enough to soften the wording while isFlaw
  // stays false.
  expect(describe({ dimensions: { textPreservation: measured(0.99, issues) } })?.verdict).toEqual({
    text: "Matches its source, but for a few things.",
    isFlaw: false,
  });
});

it("names what is missing, the gravest first", () => {
  const issue = { severity: "high", description: "" };
  // The medium issue stands before the high one here, so the expected order can only come from
  // sorting by severity, not from the order of dimensions.
  const dimensions = {
    recordMatching: measured(0.5, [
      { ...issue, dimension: "recordMatching", severity: "low", record: "root-7", actual: "root-7" },
      { ...issue, dimension: "recordMatching", severity: "critical", record: "Tea", expected: "Tea" },
    ]),
    structuralElements: measured(0.5, [
      {
        ...issue,
        dimension: "structuralElements",
        severity: "medium",
        description: 'Element "heading_2" lost: …',
        expected: 3,
        actual: 2,
      },
    ]),
    tags: measured(0.5, [
      { ...issue, dimension: "tags", record: "Trip", expected: ["sea", "sun"], actual: ["sun"] },
    ]),
  };
  // The low issue on "root-7" yields no sentence. Lost tags are those expected but not actual: sea
  // and sun less sun leaves sea.
  expect(describe({ dimensions })?.losses).toEqual([
    "“Tea” is not in the vault.",
    "“Trip” has lost the tag “sea”.",
    "Headings: 2 of 3 are in the vault.",
  ]);
});
