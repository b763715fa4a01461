import { expect, it, vi } from "vitest";
import { emptyImportStatistics } from "../../../../../shared/imports/import-statistics.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { DATASTORE, openTempVault } from "../blocks/testing/open-temp-vault.ts";
import { reconcileCommittedBlockCount } from "./reconcile-committed-block-count.ts";

it.each([
  { expected: undefined, region: false, residual: undefined },
  { expected: 3, region: false, residual: undefined },
  { expected: 8, region: false, residual: -5 },
  { expected: 2, region: true, residual: undefined },
  { expected: 1, region: true, residual: 1 },
])("compares $expected expected blocks with those there are, in a region: $region", async (wanted) => {
  const dbClient = await openTempVault();
  const [root] = [null, 1, null].map((root_id) =>
    addRow(dbClient.db, "block", { datastore: DATASTORE, container: root_id, root_id }),
  );
  const statistics = emptyImportStatistics();
  if (wanted.expected !== undefined) statistics.activity.actualBlockCountAfter = wanted.expected;
  const pushWarning = vi.fn();
  const logger = { debug: vi.fn(), info: vi.fn(), warn: vi.fn(), error: vi.fn() };
  await reconcileCommittedBlockCount({
    dbClient,
    datastoreId: DATASTORE,
    statistics,
    pushWarning,
    logger,
    ...(wanted.region && { regionScope: { rootId: root! } }),
  });
  expect(pushWarning.mock.calls.map(([{ details }]) => details.residual)).toEqual(
    wanted.residual === undefined ? [] : [wanted.residual],
  );
  expect(logger.warn).not.toHaveBeenCalled();
});
