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
  possibleKinds: [kind],
  isGuess: false,
  isPerFile: false,
  ...more,
});

const found = (path: string, more: Partial<FoundExport> = {}) => ({
  exports: [{ path, name: path.slice(1), isProven: true, ...more } as FoundExport],
});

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
  const recognitions = [found("/a.zip"), found("/all.zip"), found("/all.zip"), found("/Work.ics", { files })];
  const plans = planRows(rows, recognitions, [source("ChatGPT", "/old.zip")]);
  expect(plans.map(({ name, perFileNames }) => perFileNames ?? name)).toEqual([
    "ChatGPT 2",
    "Mail archive",
    "Contact cards",
    ["Work", "ChatGPT 3"],
  ]);
});

it("starts no import into a new source whose typed name another one has", () => {
  const rows = [row("chatgpt", "a.zip", { sourceName: "Chats" }), row("mbox", "b", { sourceName: "chats " })];
  const plans = planRows(rows, [found("/a.zip"), found("/b")], [source("Old chats", "/old.zip")]);
  expect(plans.map(({ isReady }) => isReady)).toEqual([true, false]);
});

it("updates by itself only what is known to come from the same place and to be of the kind", () => {
  const datastores = [source("ChatGPT", "/a.zip")];
  const targetOf = (more: Partial<FoundExport>, path = "/a.zip") =>
    planRows([row("chatgpt", "a.zip")], [found(path, more)], datastores)[0]?.target?.name;
  expect([targetOf({}), targetOf({ isProven: false }), targetOf({}, "/b.zip")]).toEqual([
    "ChatGPT",
    undefined,
    undefined,
  ]);
});
