/*
 * Takes the journal through a marker's whole life in a real temporary folder, with three
 * unacceptable files laid beside it before everything is read back.
 */
import { readdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import {
  advanceRewindCommitPhase,
  deleteRewindCommitMarker,
  readAllRewindCommitMarkers,
  writeRewindCommitMarker,
} from "./rewind-journal.ts";
import { markerOf } from "./testing/marker-of.ts";

// Keeps the warnings about the three skipped files out of the test's output.
OTelLoggerFactory.setLogLevel("error");

it("keeps one marker for each rewind, and heeds none that is damaged or leads out of the datastore's folder", async () => {
  const folder = tempFolder();
  // The marker needs the folder's own name as its guid, or the reader would skip it.
  const guid = folder.split("/").at(-1)!;
  const marker = markerOf(guid);
  await writeRewindCommitMarker(folder, marker);
  await expect(writeRewindCommitMarker(folder, marker)).rejects.toThrow("a marker already exists");
  await advanceRewindCommitPhase(folder, "attempt", "event-recorded");
  // Each differs from the good marker in one field, so each is refused for that field alone.
  const foreign = {
    phase: { ...marker, phase: "finished" },
    datastore: { ...marker, datastoreGuid: "../../documents" },
    sidecar: {
      ...marker,
      derivedStateClearPlan: { ...marker.derivedStateClearPlan, reaugmentTempDbPath: "/home/ann/diary.txt" },
    },
  };
  for (const [name, content] of Object.entries(foreign)) {
    writeFileSync(join(folder, `.rewind-commit-${name}.json`), JSON.stringify(content));
  }
  // Expected inside the folder, since the reader keeps only the file name of the stored path.
  const reaugmentTempDbPath = join(folder, ".rewind-reaugment-1.sqlite");
  expect(await readAllRewindCommitMarkers(folder)).toEqual([
    {
      ...marker,
      phase: "event-recorded",
      derivedStateClearPlan: { ...marker.derivedStateClearPlan, reaugmentTempDbPath },
    },
  ]);
  await deleteRewindCommitMarker(folder, "attempt");
  // Refused files are skipped, not deleted: just the marker "attempt" is gone.
  expect(readdirSync(folder)).toHaveLength(3);
});
