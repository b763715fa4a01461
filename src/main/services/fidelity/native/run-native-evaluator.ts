/*
 * Looks up the evaluator for the evidence's datasource and turns both ways of getting no grade
 * into an ordinary result: a missing evaluator and one that throws.
 */
import type { NativeEvaluationResult } from "../../../../../shared/fidelity/native-evaluation.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { NativeEvaluationEvidence } from "./native-evaluation-evidence.ts";
import type { NativeEvaluatorRegistryEntry } from "./native-evaluator-definition.ts";
import { findNativeEvaluator } from "./native-evaluator-registry.ts";
import { buildNotEvaluatedResult } from "./native-results.ts";

type FindEvaluator = (datasourceName: string) => NativeEvaluatorRegistryEntry | undefined;

/** An evaluator that fails costs its grade, never the analysis. */
export function runNativeEvaluator(
  evidence: NativeEvaluationEvidence,
  findEvaluator: FindEvaluator = findNativeEvaluator,
): NativeEvaluationResult {
  // This stands outside the try, so an error in the lookup itself does reach the caller.
  const evaluator = findEvaluator(evidence.datasourceName);
  if (!evaluator) {
    // With no evaluator to ask, id and version are made up here: "mbox" gives
    // "mbox-native-quality" at "0.0.0".
    return buildNotEvaluatedResult(
      evidence,
      `${evidence.datasourceName}-native-quality`,
      "0.0.0",
      "No native evaluator exists for this datasource yet.",
    );
  }
  try {
    return evaluator.evaluate(evidence);
  } catch (error) {
    // The evaluator's own id and version are kept, so the result still tells which one failed.
    return buildNotEvaluatedResult(
      evidence,
      evaluator.evaluatorId,
      evaluator.evaluatorVersion,
      "Native evaluation failed after import completed.",
      "failed",
      [{ code: "NATIVE_EVALUATOR_FAILED", severity: "limits_trust", message: messageOf(error) }],
    );
  }
}
