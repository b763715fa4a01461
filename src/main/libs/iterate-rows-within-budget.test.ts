import Database from "better-sqlite3";
import { expect, it, onTestFinished } from "vitest";
import { iterateRowsWithinBudget } from "./iterate-rows-within-budget.ts";

const QUERY = "SELECT column1 AS id, column2 AS text FROM (VALUES (1, 'one'), (2, 'two'), (3, ?))";

function openDatabase(): Database.Database {
  const database = new Database(":memory:");
  onTestFinished(() => void database.close());
  return database;
}

it.each([
  { budget: {}, ids: [1, 2, 3] },
  { budget: { maxRows: 3, maxTotalChars: 11 }, ids: [1, 2, 3] },
  { budget: { maxRows: 2 }, ids: [1, 2], exceeded: ["maxRows", 3, "maxRows budget (2) after 3 rows"] },
  { budget: { maxRows: 0, maxTotalChars: 0 }, ids: [], exceeded: ["maxRows", 1, "(0) after 1 rows"] },
  { budget: { maxTotalChars: 10 }, ids: [1, 2], exceeded: ["maxTotalChars", 3, "(10) after 3 rows"] },
])("reads within $budget", ({ budget, ids, exceeded }) => {
  const statement = openDatabase().prepare<unknown[], { id: number }>(QUERY);
  const given: number[] = [];
  const read = () => {
    for (const { id } of iterateRowsWithinBudget(statement, ["three"], budget)) given.push(id);
  };
  if (exceeded) {
    const [name, rowsRead, message] = exceeded;
    const failure = { budget: name, rowsRead, message: expect.stringContaining(String(message)) };
    expect(read).toThrow(expect.objectContaining(failure));
  } else {
    read();
  }
  expect(given).toEqual(ids);
});

it("frees the connection when the reader has enough", () => {
  const database = openDatabase();
  for (const _ of iterateRowsWithinBudget(database.prepare(QUERY), ["three"])) break;
  expect(() => database.exec("CREATE TABLE shelf (id)")).not.toThrow();
});
