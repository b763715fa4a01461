import { expect, it } from "vitest";
import type { FidelityAnalysisResult } from "../../../../shared/fidelity/fidelity-analysis-result.ts";
import { describeQuality } from "./describe-quality.ts";

const tags = { label: "Tags", sourceCount: 4, normalizedCount: 3 };

it.each([
  [
    "nothing that nobody compared",
    { nativeEvaluation: { verdict: "not_evaluated", categoryResults: [] } },
    [],
  ],
  [
    "that all is there",
    { nativeEvaluation: { verdict: "passed", categoryResults: [{ ...tags, status: "passed" }] } },
    ["All that was counted in the source has arrived."],
  ],
  [
    "what is missing",
    {
      categoryResults: [
        { category: "Dates", label: "1 of 2 timestamps correct", indicator: "red", note: null },
      ],
      nativeEvaluation: { verdict: "degraded", categoryResults: [{ ...tags, status: "degraded" }] },
    },
    ["1 of 2 timestamps correct.", "Tags: 3 of 4 arrived."],
  ],
])("tells %s", (_, result, texts) => {
  const findings = describeQuality(result as unknown as FidelityAnalysisResult);
  expect(findings.map(({ text }) => text)).toEqual(texts);
});
