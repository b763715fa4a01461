/*
 * Feeds made-up events through applyEvents and checks what list-runs makes of the result: which
 * imports still count as active, and which are remembered with how much of their detail. Runs are
 * never built by hand, so both modules are tested together.
 */
import { expect, it } from "vitest";
import { ImportRunEventType } from "../../../../shared/channels/import.ts";
import { emptyImportStatistics } from "../../../../shared/imports/import-statistics.ts";
import { applyEvents, type HeardEvent } from "./apply-events.ts";
import { chooseRemembered, listActive } from "./list-runs.ts";

const { IMPORT_STARTED, IMPORT_COMPLETED, IMPORT_FAILED } = ImportRunEventType;

/**
 * Later objects win in the merge, so a test can pass its own timestamp or error over the defaults.
 */
const news = (channel: string, importId: string, more: object = {}): HeardEvent => [
  channel,
  Object.assign({ importId, vaultId: "v", timestamp: 1 }, { datastoreName: importId, source: "" }, more),
];

it("takes in bursts of news, and remembers whatever has not come to its end", () => {
  const ids = Array.from({ length: 200 }, (_, index) => `${index}`);
  const started = applyEvents(
    [],
    ids.map((id) => news(IMPORT_STARTED, id)),
  );
  expect(started.map(({ importId }) => importId)).toEqual(ids.toReversed());
  // The very same array has to come back for news that changes nothing, hence toBe and not
  // toEqual.
  expect(applyEvents(started, [news("unknown", "7")])).toBe(started);
  // Of 200 imports, 0 to 89 are interrupted, 90 to 179 fail and 180 to 199 go on waiting. The 90
  // interrupted count as unfinished like the 20 waiting, well below that limit of 500, while the
  // 90 failed are cut to 50.
  const ends = ids.slice(0, 180).map((id, index) => {
    const reason = index < 90 ? { reason: "interrupted" } : {};
    return news(IMPORT_FAILED, id, { timestamp: 2, error: { message: "" }, ...reason });
  });
  const runs = applyEvents(started, ends);
  expect(listActive(runs)).toHaveLength(20);
  const remembered = Map.groupBy(chooseRemembered(runs), ({ state }) => state);
  expect([...remembered].map(([state, { length }]) => [state, length])).toEqual([
    ["waiting", 20],
    ["failed", 50],
    ["interrupted", 90],
  ]);
});

it("remembers the paths of many files only as long as they may have to be read again", () => {
  const files = ["/a.pdf", "/b.pdf"];
  const started = applyEvents([], [news(IMPORT_STARTED, "done"), news(IMPORT_STARTED, "failed")]);
  // The events carry no files, so they are put into the started runs before these end.
  const runs = applyEvents(
    started.map((run) => ({ ...run, files })),
    [
      news(IMPORT_COMPLETED, "done", { timestamp: 2, statistics: emptyImportStatistics() }),
      news(IMPORT_FAILED, "failed", { timestamp: 2, error: { message: "" } }),
    ],
  );
  // The failed one comes first because it started last, and new runs are put at the front.
  const remembered = chooseRemembered(runs).map((run) => [run.importId, run.files]);
  expect(remembered).toEqual([
    ["failed", files],
    ["done", undefined],
  ]);
});
