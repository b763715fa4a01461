/*
 * Checks names, targets and readiness that planRows gives to rows imported together. The helpers
 * build rows, recognitions and sources with just the fields that matter here. A recognition
 * belongs to the row at the same index, so both lists have to keep one order.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../../shared/data-grid/ui-datastore.ts";
import type { FoundExport } from "../recognise-export.ts";
import { planRows } from "./plan-rows.ts";
import type { SeveralRow } from "./several-draft.ts";

const row = (kind: string, name: string, more: Partial<SeveralRow> = {}): SeveralRow => ({
  paths: [`/${name}`],
  name,
  kind,
  kinds: [kind],
  possibleKinds: [{ kind, leftOutCount: 0 }],
  isGuess: false,
  isPerFile: false,
  ...more,
});

const found = (path: string, more: Partial<FoundExport> = {}) => ({
  exports: [{ path, name: path.slice(1), isProven: true, ...more } as FoundExport],
});

/**
 * The GUID equals the name, so that choices and expectations can use either.
 */
const source = (name: string, sourceUri: string) =>
  ({ name, sourceUri, guid: name, datasourceName: "chatgpt", status: "active" }) as UiDatastore;

it("gives each new source a name that no other has", () => {
  const files = [{ name: "Work.ics" }, { name: "ChatGPT.ics" }] as unknown as FoundExport["files"];
  const rows = [
    row("chatgpt", "a.zip"),
    row("mbox", "all.zip"),
    row("vcf-contacts", "all.zip"),
    row("ics-calendar", "Work.ics", { isPerFile: true }),
  ];
  // The second and third rows share one archive, whose name would not tell them apart, so each is
  // called after its kind.
  const recognitions = [found("/a.zip"), found("/all.zip"), found("/all.zip"), found("/Work.ics", { files })];
  const plans = planRows(rows, recognitions, [source("ChatGPT", "/old.zip")]);
  // Names are given from the top, and each counts as taken for the rows below. The existing source
  // and the first row leave number 3 for the calendar file.
  expect(plans.map(({ name, perFileNames }) => perFileNames ?? name)).toEqual([
    "ChatGPT 2",
    "Mail archive",
    "Contact cards",
    ["Work", "ChatGPT 3"],
  ]);
});

it("starts no import into a new source whose typed name another one has", () => {
  const rows = [
    row("chatgpt", "a.zip", { sourceName: "Chats", target: null }),
    row("mbox", "b", { sourceName: "chats " }),
  ];
  // The second name differs only in case and a trailing space, yet counts as taken. The first row
  // is ready, as its null target settles the open question.
  const plans = planRows(rows, [found("/a.zip"), found("/b")], [source("Old chats", "/old.zip")]);
  expect(plans.map(({ isReady }) => isReady)).toEqual([true, false]);
});

it("asks where an export goes, unless it comes from the same place or tells its account", () => {
  const datastores = [source("ChatGPT", "/a.zip"), source("Work", "/work.zip")];
  // Plans a single row and puts the result in a word: "?" when a person has to decide, else the
  // target's name, or "new".
  const placeOf = (more: Partial<FoundExport>, choice: Partial<SeveralRow> = {}) => {
    const rows = [row("chatgpt", "a.zip", choice)];
    const [plan] = planRows(rows, [found("/a.zip", more)], datastores);
    return plan!.isOpen ? "?" : (plan!.target?.name ?? "new");
  };
  const elsewhere = { path: "/b.zip" };
  const owner = { account: "ann", source: { guid: "Work", name: "Work" } };
  // The same path is not enough when the kind is unproven. The account's source wins over the
  // path, and a person's choice wins over both.
  expect([
    placeOf({}),
    placeOf({ isProven: false }),
    placeOf(elsewhere),
    placeOf({ owner }),
    placeOf(elsewhere, { target: null }),
    placeOf({ ...elsewhere, owner }, { target: "ChatGPT" }),
  ]).toEqual(["ChatGPT", "?", "?", "Work", "new", "ChatGPT"]);
});

it("has several exports of one account go on with one source, the oldest first", () => {
  const rows = [row("chatgpt", "june.zip"), row("chatgpt", "may.zip"), row("chatgpt", "bob.zip")];
  // Months count from zero, so 5 is June and 4 is May. The older export stands second, which shows
  // that age decides and not the order of rows.
  const of = (account: string, month: number) => ({
    owner: { account, source: null },
    updatedAt: new Date(2024, month),
  });
  const recognitions = [
    found("/june.zip", of("ann", 5)),
    found("/may.zip", of("ann", 4)),
    found("/bob.zip", of("bob", 4)),
  ];
  // Choices are laid over the rows by index, and an empty object leaves a row as it is.
  const placesOf = (datastores: readonly UiDatastore[], choices: readonly Partial<SeveralRow>[] = []) =>
    planRows(
      rows.map((each, index) => ({ ...each, ...choices[index] })),
      recognitions,
      datastores,
    ).map(({ companion, isJoining, isOpen, target, name, isReady }) => {
      if (isOpen) return "?";
      return `${isJoining ? `with ${companion?.name}` : (target?.guid ?? `new ${name}`)}${isReady ? "" : ", not ready"}`;
    });
  expect(placesOf([])).toEqual(["with may.zip", "new may", "new bob"]);
  // A row with a target of its own no longer follows the oldest export of its account.
  expect(placesOf([], [{ target: null }])).toEqual(["new june", "new may", "new bob"]);
  // A blank name stops the row that makes the source, and the one that joins it with it.
  expect(placesOf([], [{}, { sourceName: " " }])).toEqual([
    "with may.zip, not ready",
    "new  , not ready",
    "new bob",
  ]);
  const known = [source("Work", "/work.zip")];
  // A source that might fit leaves the oldest export open, and the one that follows it too.
  expect(placesOf(known)).toEqual(["?", "?", "?"]);
  // The choice for May carries June along. Both update a source that exists, so neither counts as
  // joining.
  expect(placesOf(known, [{}, { target: "Work" }, { target: null }])).toEqual(["Work", "Work", "new bob"]);
});
