/*
 * Renders the same 120 notes with a block count below the limit for threads and again with one
 * above it, then expects equal files, projection and progress. The large count is only claimed in
 * the metadata, so the test needs no large datastore.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createCooperativeCancelSignal } from "../../../core/workers/cooperative-cancel-signal.ts";
import { FormatRenderingStage } from "../rendering/format-rendering-stage.ts";
import { openRendering } from "../rendering/testing/open-rendering.ts";
import { PieceThreads } from "./piece-threads.ts";

const MANY_BLOCKS = 1_000_000;
/**
 * Contents repeat every seven notes: ids 1 and 8 both hold "Plan 0".
 */
const NOTES = Array.from({ length: 120 }, (_, index) => ({ id: index + 1, content: `Plan ${index % 7}` }));

async function render(totalBlocks: number) {
  const { context, tempDb, progress } = await openRendering(NOTES);
  const { exportId, correlationId, input, executionContext } = context;
  const threads = new PieceThreads({
    exportId,
    correlationId,
    input,
    executionContext,
    workingDatabasePath: tempDb.raw.name,
    cancelSignal: createCooperativeCancelSignal(),
    appVersion: "1",
    debug: false,
  });
  onTestFinished(() => threads.close());
  Object.assign(context.services, { threads });
  // `workInPieces` ignores the threads below 100,000 blocks, so this number alone chooses the way:
  // 120 stays in one thread, 1,000,000 doesn't.
  context.provide("sourceSelection", { ...context.require("sourceSelection"), totalBlocks });
  await new FormatRenderingStage().execute(context);
  const { renderedFiles, markdownProjection } = context.require("formatRendering");
  const files = renderedFiles.map((name) => {
    const text = readFileSync(join(context.renderDir, name), "utf8");
    // This value can differ between the two runs, so it is cut before they are compared.
    return [name, text.replace(/exported_at: .*/, "")];
  });
  return { files, markdownProjection, progress };
}

it("writes the same documents in several threads as in one", async () => {
  const expected = await render(NOTES.length);
  expect(expected.files).toHaveLength(NOTES.length);
  expect(await render(MANY_BLOCKS)).toEqual(expected);
});
