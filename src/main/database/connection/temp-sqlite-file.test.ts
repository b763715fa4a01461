import { join } from "node:path";
import { expect, it } from "vitest";
import { tempFolder } from "../testing/temp-infrastructure.ts";
import { openTempSqliteFile, setSqliteUnsafeMode } from "./temp-sqlite-file.ts";

it("writes while its rows are being read, once that is allowed", () => {
  const connection = openTempSqliteFile(join(tempFolder(), "rows.db"));
  connection.exec(
    "CREATE TABLE item (id INTEGER); CREATE TABLE seen (id INTEGER); INSERT INTO item VALUES (1), (2)",
  );
  const copy = () => {
    const insert = connection.prepare("INSERT INTO seen VALUES (?)");
    for (const id of connection.prepare("SELECT id FROM item").pluck().iterate()) insert.run(id);
  };
  expect(copy).toThrow();
  setSqliteUnsafeMode(connection);
  copy();
  expect(connection.prepare("SELECT count(*) FROM seen").pluck().get()).toBe(2);
  connection.close();
});
