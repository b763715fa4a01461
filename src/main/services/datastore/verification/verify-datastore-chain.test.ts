/*
 * Builds a real history of blocks and verifies its chain through the same function that a worker
 * thread runs, first with a stop signal, then twice without.
 */
import { join } from "node:path";
import { expect, it } from "vitest";
import {
  BlockHistory,
  noteBlocks,
} from "../../../features/import-v2/packages/history/testing/block-history.ts";
import { withWorkSignal } from "../maintenance/work-signal.ts";
import { verifyDatastoreChain } from "./verify-datastore-chain.ts";

it("verifies a datastore once, unless it is stopped", async () => {
  const history = await BlockHistory.create();
  // Four states have three links between them, hence the 3 below.
  for (const count of [1, 2, 3, 4]) await history.import(noteBlocks(count));
  const { datastoreDir, datastoreGuid, datastoreId } = history.options;
  const vaultDbPath = join(history.vault.folder, "vault.db");
  const verify = (isStopped = false) =>
    withWorkSignal({ isBusy: () => false, isStopped: () => isStopped }, (signal) =>
      verifyDatastoreChain({ vaultDbPath, datastoreDir, datastoreGuid, datastoreId, signal }),
    );
  await expect(verify(true)).rejects.toThrow("The verification was stopped");
  expect(await verify()).toEqual({ linksVerified: 3, linksFailed: 0 });
  // The first full run has recorded its results, and `onlyUnverified` passes over those links.
  expect(await verify()).toEqual({ linksVerified: 0, linksFailed: 0 });
});
