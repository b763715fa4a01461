/*
 * Plays made-up events and statuses into the list of import runs and looks at what the list then
 * says. Nearly all of it goes through `hear`, which folds events into the runs one by one, so the
 * order in the array is the order of arrival, while the number in each event is the time at which
 * it was sent. The tests set the two against each other to show that late and repeated events do
 * no harm.
 */
import { expect, it } from "vitest";
import { ImportRunEventType, ImportV2EventType } from "../../../../shared/channels/import.ts";
import { emptyImportStatistics } from "../../../../shared/imports/import-statistics.ts";
import { isLeftToInbox } from "./import-run.ts";
import { applyEvent, applyStatus, type ImportRuns } from "./reduce-runs.ts";

type News = readonly [channel: string, at: number, data?: Record<string, unknown>];

const { IMPORT_STARTED, IMPORT_PROGRESS, IMPORT_COMPLETED, IMPORT_FAILED, IMPORT_CANCELLED } =
  ImportRunEventType;

const STARTED: News = [IMPORT_STARTED, 1, { datastoreName: "Letters", datasourceName: "mbox", source: "/a" }];
const HALFWAY: News = [IMPORT_PROGRESS, 20, { stage: "transformation", progress: 50, message: "" }];
const COMPLETED: News = [
  IMPORT_COMPLETED,
  30,
  {
    datastoreName: "Letters",
    datastore: { _id: 7 },
    durationMs: 29,
    statistics: { ...emptyImportStatistics(), resources: { total: 3 } },
  },
];

/**
 * All events bear the same import and vault, so they meet in one run. Passing earlier runs as the
 * second argument carries on from there.
 */
const hear = (news: readonly News[], runs: ImportRuns = []) =>
  news.reduce(
    (known, [channel, timestamp, data]) =>
      applyEvent(known, channel, { importId: "i", vaultId: "v", timestamp, ...data } as never),
    runs,
  );

it("follows an import from its start to its end", () => {
  expect(hear([STARTED])).toMatchObject([{ state: "waiting", datastoreName: "Letters", source: "/a" }]);
  // Half of this stage is 23.5 of the whole import, because progress within a stage is scaled to
  // its share.
  expect(hear([STARTED, HALFWAY])).toMatchObject([{ state: "running", progress: 23.5 }]);
  expect(hear([STARTED, HALFWAY, COMPLETED])).toMatchObject([
    { state: "completed", datasourceName: "mbox", datastoreId: 7, outcome: { files: 3, durationMs: 29 } },
  ]);
});

it.each([
  ["/home/ann/a.mbox", "/home/ann/a.mbox"],
  ["C:\\Mail\\a.mbox", "C:\\Mail\\a.mbox"],
  ["a.mbox", ""],
  ["readwise", ""],
])("takes the source %j for the file %j", (source, file) => {
  expect(hear([[IMPORT_STARTED, 1, { source }]])[0]).toMatchObject({ source: file });
  // The start names no source here, so the path can come from nowhere but the interruption.
  const end: News = [IMPORT_FAILED, 2, { source, reason: "interrupted" }];
  expect(hear([[IMPORT_STARTED, 1, { source: "" }], end])[0]).toMatchObject({ source: file });
});

it("tells of files that were left out, also when nothing has changed", () => {
  const statistics = { ...emptyImportStatistics(), leftOut: { files: 2 } };
  // There is no `datastore` in this event, and the outcome has to be filled in all the same.
  const unchanged: News = [IMPORT_COMPLETED, 30, { datastoreName: "Letters", durationMs: 29, statistics }];
  expect(hear([STARTED, unchanged])[0]!.outcome).toMatchObject({ leftOut: { files: 2 } });
});

it("calls what a project holds by the project's name", () => {
  const started: News = [IMPORT_STARTED, 1, { datastoreName: "Balcony [Internal]" }];
  expect(hear([started, HALFWAY])[0]).toMatchObject({ datastoreName: "Balcony" });
});

it("comes to the same whatever order the events arrive in, and however often", () => {
  const expected = hear([STARTED, HALFWAY, COMPLETED])[0];
  // How far a run had got depends on what arrived before its end, so these three are not compared.
  const { progress: _, stage: __, message: ___, ...lasting } = expected!;
  // Where the start comes late, the run first takes the time of another event, 30 or 20, and must
  // go back to 1. Progress after the end is passed over, as is a second completion with the same
  // time.
  for (const order of [
    [COMPLETED, STARTED, HALFWAY],
    [HALFWAY, COMPLETED, STARTED],
    [STARTED, COMPLETED, COMPLETED, HALFWAY, STARTED],
  ]) {
    expect(hear(order)).toHaveLength(1);
    expect(hear(order)[0]).toMatchObject({ state: lasting.state, endedAt: 30, startedAt: 1, source: "/a" });
  }
});

it("never falls back, neither to an older report nor to a stage's own beginning", () => {
  // Sent later, at 25, but only 10 within the same stage: the event counts, yet the higher overall
  // figure stays.
  const saving = hear([STARTED, HALFWAY, [IMPORT_PROGRESS, 25, { stage: "transformation", progress: 10 }]]);
  expect(saving[0]!.progress).toBe(23.5);
  // Time 10 lies before the 25 last heard, so the event is dropped whole, its stage included.
  const late: News = [IMPORT_PROGRESS, 10, { stage: "extraction", progress: 0 }];
  expect(hear([late], saving)[0]).toMatchObject({ stage: "transformation" });
});

it("wakes up with the first sign of life after the machine has slept", () => {
  const asleep = hear([STARTED, HALFWAY, [ImportV2EventType.SUSPENDED, 21, { progress: 50 }]]);
  expect(asleep[0]!.isAsleep).toBe(true);
  // The suspension at 21 leaves the time last heard at 20. Progress sent at 22 is newer and wakes
  // the run.
  expect(hear([[IMPORT_PROGRESS, 22, { stage: "diff", progress: 0 }]], asleep)[0]!.isAsleep).toBe(false);
});

it("takes a later word on how an import has ended", () => {
  const guessed = hear([STARTED, [IMPORT_CANCELLED, 5, { reason: "" }]]);
  // Sent at 40, after the cancellation at 5, so it replaces that ending. Its empty name must not
  // wipe out "Letters".
  const interrupted: News = [
    IMPORT_FAILED,
    40,
    { datastoreName: "", datastoreGuid: "i", reason: "interrupted", source: "/a", blockCount: 12 },
  ];
  expect(hear([interrupted], guessed)).toMatchObject([
    { state: "interrupted", datastoreName: "Letters", keptBlocks: 12 },
  ]);
});

it("leaves to the inbox what was cut off before it had brought anything", () => {
  // It takes both: the inbox has sent the file, and no source has come of it. A source id, or no
  // word of the inbox, is enough to say no.
  const cutOff = (more: object) =>
    hear([STARTED, [IMPORT_FAILED, 9, { reason: "interrupted", ...more }]])[0]!;
  expect(isLeftToInbox(cutOff({ inboxDispatched: true }))).toBe(true);
  expect(isLeftToInbox(cutOff({ inboxDispatched: true, datastoreId: 7 }))).toBe(false);
  expect(isLeftToInbox(cutOff({}))).toBe(false);
});

it("learns from a status what an import waits for, unless it has ended", () => {
  const status = { importId: "i", stage: "queued", progress: 0, startedAt: 1, statistics: null };
  const waiting = applyStatus(hear([STARTED]), { ...status, queuePosition: 2 });
  expect(waiting).toMatchObject([{ state: "waiting", queuePosition: 2 }]);
  // This status has no queue position, which must clear the earlier 2 rather than leave it
  // standing.
  expect(applyStatus(waiting, { ...status, waitingOnGate: true })).toMatchObject([
    { queuePosition: undefined, waitsForVault: true },
  ]);
  // A status bears no time that is compared, so having ended is what keeps it out.
  const ended = hear([STARTED, COMPLETED]);
  expect(applyStatus(ended, status)).toEqual(ended);
});
