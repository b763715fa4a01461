/*
 * Checks the ways in which native grading ends without a grade: no evaluator for the datasource, a
 * vault that can't be counted, and an evaluator that throws. In each case a result comes back
 * instead of an exception.
 */
import { expect, it } from "vitest";
import type { FidelityPipelineInput } from "../pipeline/fidelity-pipeline-input.ts";
import { buildNativeEvaluationEvidence } from "./build-native-evaluation-evidence.ts";
import { evaluateNativeImportQuality } from "./evaluate-native-import-quality.ts";
import type { NativeEvaluatorRegistryEntry } from "./native-evaluator-definition.ts";
import { runNativeEvaluator } from "./run-native-evaluator.ts";

const INPUT: FidelityPipelineInput = {
  datasourceName: "mbox",
  datastoreGuid: "store",
  sourceFilePath: "/vault/archive.mbox",
  vaultId: "vault",
  correlationId: "operation",
  eventSequence: 1,
  eventPackagePath: null,
  evaluationReport: null,
};

it("names the datasource that has no evaluator", () => {
  // With no evaluator to ask, the id is made from the datasource's name and the version is
  // "0.0.0"; the absence is not reported as a caveat.
  const result = evaluateNativeImportQuality({ ...INPUT, datasourceName: "raindrop" }, {}, [], null);
  expect(result).toMatchObject({
    evaluatorId: "raindrop-native-quality",
    evaluatorVersion: "0.0.0",
    evaluatorActivation: "unavailable",
    grade: null,
    caveats: [],
  });
});

it("goes on without a grade when the vault can't be counted, and says so", () => {
  // The earlier entry shows that the warning is appended to the caller's own array and replaces
  // nothing in it.
  const warnings = ["earlier"];
  const buildNativeCounters = () => {
    throw new Error("database is locked");
  };
  const result = evaluateNativeImportQuality(INPUT, { buildNativeCounters }, warnings, null);

  expect(warnings).toEqual(["earlier", "Native normalized counters failed: database is locked"]);
  expect(result.verdict).toBe("not_evaluated");
});

it("turns the failure of an evaluator into a result", () => {
  const evidence = buildNativeEvaluationEvidence({
    datasourceName: "mbox",
    datastoreGuid: "store",
    operationCorrelationId: "operation",
  });
  // Holds only part of an entry, hence the cast over `unknown`.
  const broken = {
    evaluatorId: "mbox-native-quality",
    evaluatorVersion: "1.0.0",
    evaluate: () => {
      throw new Error("no such counter");
    },
  } as unknown as NativeEvaluatorRegistryEntry;

  // The second argument stands in for the lookup in the registry, so the broken evaluator runs
  // without being registered.
  expect(runNativeEvaluator(evidence, () => broken)).toMatchObject({
    evaluatorId: "mbox-native-quality",
    evaluatorVersion: "1.0.0",
    evaluatorActivation: "failed",
    verdict: "not_evaluated",
    caveats: [{ code: "NATIVE_EVALUATOR_FAILED", message: "no such counter" }],
  });
});
