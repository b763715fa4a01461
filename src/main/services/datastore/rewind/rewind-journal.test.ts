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
import { REWIND_JOURNAL_SCHEMA_VERSION, type RewindCommitMarker } from "./rewind-marker.ts";

OTelLoggerFactory.setLogLevel("error");

function markerOf(datastoreGuid: string): RewindCommitMarker {
  const counts = { addedBlocks: 0, changedBlocks: 0, deletedBlocks: 0, unchangedBlocks: 0 };
  const roots = { addedRootBlocks: 0, changedRootBlocks: 0, deletedRootBlocks: 0, unchangedRootBlocks: 0 };
  const sequences = { targetSequence: 1, sourceTipSequence: 2 };
  return {
    ...{ schemaVersion: REWIND_JOURNAL_SCHEMA_VERSION, importId: "attempt", eventGuid: "event" },
    ...{ ...sequences, datastoreGuid, newEventSequence: 3, phase: "block-mutation-pending", startedAt: "" },
    eventData: {
      ...{
        ...counts,
        ...roots,
        ...sequences,
        datastoreId: 1,
        datastoreGuid,
        wordCount: 0,
        characterCount: 0,
      },
      ...{ reconstructedBlockCount: 0, reconstructedResourceCount: 0, eventSequence: 3 },
      ...{ noPackage: 0, eventPackagePath: null },
    },
    resourceManifestPlan: { reconstructedResourceCount: 0, resolvable: [], predecessorEntries: [] },
    preMutationFingerprint: { tipBlockCount: 0, stateNBlockCount: 0, contentWitnesses: [] },
    derivedStateClearPlan: {
      ...{
        vaultId: "vault-1",
        removedBlockCount: 0,
        blocksAdded: 0,
        blocksModified: 0,
        graphScheduled: false,
      },
      reaugmentTempDbPath: "/elsewhere/.rewind-reaugment-1.sqlite",
    },
  };
}

it("keeps one marker for each rewind, and heeds none that is damaged or leads out of the datastore's folder", async () => {
  const folder = tempFolder();
  const guid = folder.split("/").at(-1)!;
  const marker = markerOf(guid);
  await writeRewindCommitMarker(folder, marker);
  await expect(writeRewindCommitMarker(folder, marker)).rejects.toThrow("a marker already exists");
  await advanceRewindCommitPhase(folder, "attempt", "event-recorded");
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
  const reaugmentTempDbPath = join(folder, ".rewind-reaugment-1.sqlite");
  expect(await readAllRewindCommitMarkers(folder)).toEqual([
    {
      ...{ ...marker, phase: "event-recorded" },
      derivedStateClearPlan: { ...marker.derivedStateClearPlan, reaugmentTempDbPath },
    },
  ]);
  await deleteRewindCommitMarker(folder, "attempt");
  expect(readdirSync(folder)).toHaveLength(3);
});
