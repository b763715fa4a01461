import { join } from "node:path";
import { expect, it } from "vitest";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import {
  BlockHistory,
  noteBlocks,
} from "../../../features/import-v2/packages/history/testing/block-history.ts";
import { withWorkSignal } from "../maintenance/work-signal.ts";
import { measureDatastore } from "../storage/measure-files.ts";
import { verifyDatastoreChain } from "../verification/verify-datastore-chain.ts";
import { pruneDatastore } from "./run-retention-task.ts";

OTelLoggerFactory.setLogLevel("error");

/** The vault knows of one import, whose blocks it has from this package. */
function forgetEventsBefore(history: BlockHistory, rebuiltFrom: number): void {
  const { vaultDb } = history.options;
  for (const table of ["event_update", "event_rewind"]) vaultDb.run(`DELETE FROM ${table}`);
  vaultDb.run(
    "UPDATE event_import SET event_sequence = NULL, no_package = 1, metadata = json_object('rebuiltFrom', ?)",
    rebuiltFrom,
  );
}

it("snapshots from before a rebuild of the vault can go once later events have proven them", async () => {
  const history = await BlockHistory.create();
  for (const count of [1, 2, 3, 4]) await history.import(noteBlocks(count));
  await history.rewind(2);
  forgetEventsBefore(history, 5);
  const { datastoreDir, datastoreGuid, datastoreId } = history.options;
  const vaultDbPath = join(history.vault.folder, "vault.db");
  const task = { vaultDbPath, datastoreDir, datastoreGuid, datasourceName: "markdown" };
  const verify = () =>
    withWorkSignal({ isBusy: () => false, isStopped: () => false }, (signal) =>
      verifyDatastoreChain({ vaultDbPath, datastoreDir, datastoreGuid, datastoreId, signal }),
    );
  const prune = () => pruneDatastore({ ...task, manifestOnlyOptIn: false, signal: new SharedArrayBuffer(4) });
  const measure = async () => (await measureDatastore(task)).snapshots;

  const { totalBytes, unverifiedBytes } = await measure();
  expect(unverifiedBytes).toBeGreaterThan(0);
  expect(await prune()).toMatchObject({ prunedSequences: [] });
  expect(await verify()).toEqual({ linksVerified: 4, linksFailed: 0 });
  expect(await measure()).toMatchObject({ readyBytes: unverifiedBytes, unverifiedBytes: 0, totalBytes });
  expect(await prune()).toMatchObject({ prunedSequences: [4, 3, 2, 1], reclaimedBytes: unverifiedBytes });

  await history.import(noteBlocks(6));
  expect(await verify()).toEqual({ linksVerified: 0, linksFailed: 0 });
  for (const [sequence, state] of history.states) expect(await history.rebuild(sequence)).toEqual(state);
});
