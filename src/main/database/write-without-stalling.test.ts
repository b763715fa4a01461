import Database from "better-sqlite3";
import { expect, it } from "vitest";
import { tempInfrastructure } from "./testing/temp-infrastructure.ts";
import { writeWithoutStalling } from "./write-without-stalling.ts";

it("lets other work go on while another program holds the lock, and writes once it is free", async () => {
  const { connectionManager } = tempInfrastructure();
  const connection = connectionManager.getConnection("notes.db");
  connection.run("CREATE TABLE notes (text TEXT)");
  const other = new Database(connectionManager.getDatabasePath("notes.db"));
  other.exec("BEGIN IMMEDIATE");

  const written = writeWithoutStalling(
    () => connection,
    (notes) => notes.run("INSERT INTO notes VALUES ('kept')"),
  );
  // The timer only ends the lock if the thread is free meanwhile.
  setTimeout(() => other.exec("COMMIT"), 50);
  await written;
  expect(connection.get("SELECT text FROM notes")).toEqual({ text: "kept" });
  expect(connection.raw.pragma("busy_timeout", { simple: true })).toBe(5000);
  other.close();
});
