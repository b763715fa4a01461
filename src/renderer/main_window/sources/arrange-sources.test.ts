/*
 * Sends route parameters through readArrangement and arrangeSources together, and compares the
 * names that come out, in order.
 */
import { expect, it } from "vitest";
import type { UiDatastore } from "../../../../shared/data-grid/ui-datastore.ts";
import { arrangeSources, readArrangement } from "./arrange-sources.ts";

/**
 * Has just the fields that filtering and sorting read.
 */
const source = (name: string, datasourceName: string, blockCount: number, day: number) =>
  ({
    name,
    datasourceName,
    blockCount,
    description: name === "Letters" ? "from my aunt" : "",
    editedTime: new Date(2026, 0, day),
  }) as UiDatastore;

const SOURCES = [
  source("Notes 10", "evernote", 5, 3),
  source("Letters", "mbox", 900, 1),
  source("notes 9", "evernote", 70, 2),
];

// In the last case "aunt" is found in the description and "mail" in the name of the kind, so the
// words may match in different places. Its unknown order falls back to the name.
it.each([
  [{}, ["Letters", "notes 9", "Notes 10"]],
  [{ sort: "-name" }, ["Notes 10", "notes 9", "Letters"]],
  [{ sort: "kind" }, ["notes 9", "Notes 10", "Letters"]],
  [{ sort: "size" }, ["Letters", "notes 9", "Notes 10"]],
  [{ sort: "changed", kind: "evernote" }, ["Notes 10", "notes 9"]],
  [{ q: "AUNT mail", sort: "nonsense" }, ["Letters"]],
])("%j shows %j", (params, names) => {
  expect(arrangeSources(SOURCES, readArrangement(params)).map(({ name }) => name)).toEqual(names);
});
