import Database from "better-sqlite3";
import { sql } from "kysely";
import { expect, it } from "vitest";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { addAccentFunction } from "../../../database/queries/add-accent-function.ts";
import { WrittenSearch } from "./written-search.ts";

const TEXTS = [
  "Counted the ships.",
  "Über Schiffe and O’Brien",
  "He said AI ships bread",
  "🍞 every day",
  "Sieben\u00adschläfer",
];

function findIn(search: WrittenSearch): string[] {
  const database = new Database(":memory:");
  addAccentFunction(database);
  const connection = new QueryConnection(database);
  const rows = sql<{ value: string }>`SELECT value FROM json_each(${JSON.stringify(TEXTS)})
    WHERE ${search.mayBeIn(sql.ref("value")) ?? sql`true`}`;
  const texts = connection.all(rows.compile(connection.compose)).map(({ value }) => value);
  return texts.flatMap((text) => search.takePassage(text) ?? []);
}

it.each([
  ["ships counted", [0]],
  ["SHIPS", [0, 2]],
  ["ships NOT bread", [0]],
  ["über OR bread", [1, 2]],
  ['"counted the"', [0]],
  ['"the counted"', []],
  ["o'brien", [1]],
  ["ai", [2]],
  ["🍞", [3]],
  ["", []],
])("%s is found in the texts %j", (query, found) => {
  expect(findIn(new WrittenSearch(query))).toEqual(found.map((index) => TEXTS[index]));
});

it.each([
  ["uber schiffe", [1]],
  ["Bréad ships", [2]],
  ["uber NOT schiffe", []],
  ["siebenschläfer", [4]],
])("%s is found in the texts %j whatever the accents", (query, found) => {
  const passages = findIn(new WrittenSearch(query, { isAnyAccent: true }));
  expect(passages).toEqual(found.map((index) => TEXTS[index]));
  expect(findIn(new WrittenSearch(query))).toEqual([]);
});

it("Of a long text, what stands around the first find is taken", () => {
  const passage = new WrittenSearch("ships").takePassage(`${"a ".repeat(9000)}ships${" b".repeat(9000)}`)!;
  expect(passage).toContain("a ships b");
  expect(passage.length).toBeLessThan(3000);
});
