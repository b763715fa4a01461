/*
 * Checks the second attempt of analyseImport with the thread itself mocked, so that no analysis
 * runs. One test lets the first thread fail and expects its message in the task of the second, the
 * other ends the application first.
 */
import { expect, it, vi } from "vitest";
import { analyseImport } from "./analyse-import.ts";
import type { AnalysisTask } from "./pipeline/analysis-task.ts";
import { runAnalysisThread } from "./run-analysis-thread.ts";

vi.mock(import("./run-analysis-thread.ts"));

const logger = { warn() {} } as never;
const task = { correlationId: "import-1" } as AnalysisTask;

it("leaves the source alone after a thread that broke down over it", async () => {
  const outcome = { result: {}, warnings: [] } as never;
  vi.mocked(runAnalysisThread)
    .mockRejectedValueOnce(new Error("out of memory"))
    .mockResolvedValueOnce(outcome);
  const { signal } = new AbortController();
  expect(await analyseImport(task, signal, logger)).toBe(outcome);
  expect(runAnalysisThread).toHaveBeenLastCalledWith({ ...task, earlierFailure: "out of memory" }, signal);
});

it("starts no further thread once the application ends", async () => {
  // The reset drops the calls of the test above, which would otherwise spoil the count of one.
  vi.mocked(runAnalysisThread).mockReset().mockRejectedValue(new Error("terminated"));
  await expect(analyseImport(task, AbortSignal.abort(), logger)).rejects.toThrow("aborted");
  expect(runAnalysisThread).toHaveBeenCalledOnce();
});
