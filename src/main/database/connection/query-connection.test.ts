import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { QueryConnection } from "./query-connection.ts";

it("answers a repeated query from the database as it has become", () => {
  const connection = new QueryConnection(new Database(":memory:"));
  const readNote = () =>
    connection.get(connection.compose.selectFrom("note").selectAll().where("id", "=", 1));
  connection.run("CREATE TABLE note (id INTEGER)");
  connection.run("INSERT INTO note VALUES (?)", 1);
  expect(readNote()).toEqual({ id: 1 });
  connection.run("ALTER TABLE note ADD COLUMN text TEXT DEFAULT 'new'");
  expect(readNote()).toEqual({ id: 1, text: "new" });

  for (const setting of [0, 1, 0]) {
    connection.run(`PRAGMA foreign_keys = ${setting}`);
    expect(connection.get("PRAGMA foreign_keys")).toEqual({ foreign_keys: setting });
  }
  connection.raw.close();
});
