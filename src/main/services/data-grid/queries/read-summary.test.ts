import { join } from "node:path";
import Database from "better-sqlite3";
import { sql } from "kysely";
import { expect, it, onTestFinished } from "vitest";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { countRows } from "./count-rows.ts";
import { remember } from "./read-summary.ts";

it("counts anew as soon as anybody has written, also within a transaction that began before", () => {
  const path = join(tempFolder(), "vault.db");
  const writer = new Database(path);
  writer.pragma("journal_mode = WAL");
  writer.exec("CREATE TABLE note (_id INTEGER PRIMARY KEY)");
  const reader = new QueryConnection(new Database(path, { readonly: true }));
  onTestFinished(() => {
    reader.raw.close();
    writer.close();
  });
  const count = (db: QueryConnection) => countRows(db, "note", sql`_id > ${0}`);
  expect([count(reader), count(reader)]).toEqual([0, 0]);
  writer.exec("INSERT INTO note DEFAULT VALUES");
  expect(count(reader)).toBe(1);
  reader.raw.transaction(() => {
    expect(count(reader)).toBe(1);
    writer.exec("INSERT INTO note DEFAULT VALUES");
    expect(count(reader)).toBe(1);
  })();
  expect(count(reader)).toBe(2);

  const own = new QueryConnection(writer);
  expect(count(own)).toBe(2);
  own.run("DELETE FROM note");
  expect(count(own)).toBe(0);
});

it("remembers what is asked for again and again while long lists come and go", () => {
  const path = join(tempFolder(), "vault.db");
  new Database(path).exec("CREATE TABLE note (_id INTEGER PRIMARY KEY)").close();
  const reader = new QueryConnection(new Database(path, { readonly: true }));
  onTestFinished(() => void reader.raw.close());
  const timesRead = new Map<string, number>();
  const read = (name: string, length: number) =>
    remember(reader, sql`SELECT ${name}`.compile(reader.compose), () => {
      timesRead.set(name, (timesRead.get(name) ?? 0) + 1);
      return new Array(length).fill(1);
    });
  for (const list of ["first", "second", "second", "third", "first"]) {
    read("folders", 100);
    read(list, 150_000);
  }
  expect(Object.fromEntries(timesRead)).toEqual({ folders: 1, first: 2, second: 1, third: 1 });
});
