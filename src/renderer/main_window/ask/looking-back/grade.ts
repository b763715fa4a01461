import type { AvailableCatalogModel } from "../../../../../shared/models/model-catalog-curation.ts";
import type { JudgeVerdict } from "../../../../main/services/observability/judge/judge-verdict.ts";
import { runAction } from "../../bridge/run-action.ts";
import { Store } from "../../bridge/store.ts";
import { toModelId } from "../../models/model-id.ts";

export interface Grade extends JudgeVerdict {
  readonly model: Pick<AvailableCatalogModel, "displayName">;
}

const RUBRIC = "research-answer-quality-v1";
/** How the reason begins where there is no grade. */
const FAILED = "judge-parse-failed: ";

/** By the runs that were graded. A grade costs something, so it is there until the window closes. */
export const grades = new Store<ReadonlyMap<string, Grade>>(new Map());

/** Has a model grade an answer. Throws where it gives no grade. */
export async function gradeAnswer(
  runId: string,
  model: AvailableCatalogModel,
  signal: AbortSignal,
): Promise<void> {
  const request = { runId, rubricId: RUBRIC, judgeModel: toModelId(model) };
  const verdict = await runAction<JudgeVerdict>("agent.eval.judge", request, signal);
  if (verdict.overall_rationale.startsWith(FAILED)) {
    throw new Error(verdict.overall_rationale.slice(FAILED.length));
  }
  grades.set((known) => new Map(known).set(runId, { ...verdict, model }));
}
