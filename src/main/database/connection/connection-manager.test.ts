/*
 * Tries the connection manager on real SQLite files in temporary folders: where a name leads, how
 * a database is set up, what remains after closing and how an unusable file is reported. The path
 * tests only compute and open nothing. Most tests of unusable files spoil a file first, keep its
 * bytes, open it through the manager and then compare bytes and folder, because a refused file
 * must stay untouched.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, truncateSync, writeFileSync } from "node:fs";
import { dirname, join } from "node:path";
import Database from "better-sqlite3";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { ConnectionError, DatabaseNotFoundError } from "../database-errors.ts";
import { tempFolder } from "../testing/temp-infrastructure.ts";
import { ConnectionManager } from "./connection-manager.ts";

// Keeps the output quiet, and lets tests ask whether console.warn was called.
beforeEach(() => {
  for (const method of ["info", "warn", "error"] as const) {
    vi.spyOn(console, method).mockImplementation(() => {});
  }
});

describe("a database's file", () => {
  const manager = new ConnectionManager({ appDataPath: "/app", vaultsBasePath: "/vaults" });

  // The prefix counts only in lower case, so VAULT-1a2b.db is an ordinary name in the
  // application's folder, while the digits after it may have either case. All files of one vault
  // share the folder named after it.
  it.each([
    ["settings.db", "/app/settings.db"],
    ["VAULT-1a2b.db", "/app/VAULT-1a2b.db"],
    ["vault-1a2b.db", "/vaults/vault-1a2b/vault-1a2b.db"],
    ["vault-1A2B-semantic.db", "/vaults/vault-1A2B/vault-1A2B-semantic.db"],
    ["vault-1a2b-vector.db", "/vaults/vault-1a2b/vault-1a2b-vector.db"],
  ])("of %s is %s", (name, path) => {
    // join turns the slashes into those of the platform, so the expected paths hold on Windows
    // too.
    expect(manager.getDatabasePath(name)).toBe(join(path));
  });

  // A name that begins like a vault's but does not fit is refused, not looked for in the
  // application's folder. The last one would otherwise lead out of the vaults' folder.
  it.each(["vault-xyz.db", "vault-1a2b-other.db", "vault-../1a.db"])("of %s does not exist", (name) => {
    expect(() => manager.getDatabasePath(name)).toThrow(DatabaseNotFoundError);
  });

  it("of a vault needs the vaults' folder", () => {
    const withoutVaults = new ConnectionManager({ appDataPath: "/app" });
    expect(() => withoutVaults.getDatabasePath("vault-1a2b.db")).toThrow(DatabaseNotFoundError);
  });
});

describe("ConnectionManager", () => {
  // Makes the vault's folder beforehand. Both base paths are the same folder, so ordinary
  // databases lie right beside it.
  function openManager(vaultId = "vault-1a") {
    const folder = tempFolder();
    mkdirSync(join(folder, vaultId));
    return new ConnectionManager({ appDataPath: folder, vaultsBasePath: folder });
  }

  it("opens a new vault database so that deleted blocks give their space back", async () => {
    const manager = openManager();
    const raw = manager.getRawConnection("vault-1a.db");
    const settings = ["auto_vacuum", "journal_mode", "foreign_keys", "synchronous", "busy_timeout"];
    // In the order of the names: 2 is incremental vacuum, then the write-ahead log, foreign keys
    // on, synchronous NORMAL and five seconds of waiting for a lock. SQLite takes up auto_vacuum
    // only before the first table exists, which is why a new file is tested.
    expect(settings.map((name) => raw.pragma(name, { simple: true }))).toEqual([2, "wal", 1, 1, 5000]);
    // Asking again must give the same open handle, not a second one.
    expect(manager.getRawConnection("vault-1a.db")).toBe(raw);
    await manager.closeAllConnections();
  });

  it("searches vectors in a semantic database", async () => {
    const manager = openManager();
    const connection = manager.getConnection("vault-1a-semantic.db");
    connection.run("CREATE VIRTUAL TABLE item USING vec0(embedding float[2])");
    connection.run("INSERT INTO item (rowid, embedding) VALUES (1, '[0, 1]'), (2, '[1, 0]')");
    // Row 2 at [1, 0] is 0.1 away from [0.9, 0], row 1 at [0, 1] about 1.35, so row 2 comes first.
    const nearest = "SELECT rowid FROM item WHERE embedding MATCH '[0.9, 0]' ORDER BY distance LIMIT 1";
    expect(connection.get(nearest)).toEqual({ rowid: 2 });
    await manager.closeAllConnections();
  });

  it("leaves one file behind when a database is closed", async () => {
    const manager = openManager();
    manager.getConnection("notes.db").run("CREATE TABLE note (text TEXT)");
    const folder = dirname(manager.getDatabasePath("notes.db"));
    // Shows that there was a second file to clean up; without this, the check after closing would
    // prove little.
    expect(existsSync(join(folder, "notes.db-wal"))).toBe(true);
    await manager.closeAllConnections();
    // The folder vault-1a comes from openManager; beside it only the database itself may remain.
    expect(readdirSync(folder)).toEqual(["notes.db", "vault-1a"]);
    expect(manager.hasConnection("notes.db")).toBe(false);
  });

  it("leaves one file behind of a large database too, and what its queries are planned by", async () => {
    const manager = openManager();
    const raw = manager.getRawConnection("vault-1a.db");
    // The index is needed for the check of sqlite_stat1 below, where SQLite keeps its statistics
    // by index.
    raw.exec("CREATE TABLE note (size INTEGER, text BLOB); CREATE INDEX note_size ON note (size)");
    raw.exec(`INSERT INTO note VALUES (1, zeroblob(${40 * 1024 * 1024}))`);
    // A checkpoint without a mode copies the 40 MiB into the database file but does not shorten
    // the log, so closing still finds a large one.
    raw.pragma("wal_checkpoint");
    await manager.closeConnection("vault-1a.db");
    const path = manager.getDatabasePath("vault-1a.db");
    expect(readdirSync(dirname(path))).toEqual(["vault-1a.db"]);
    const file = new Database(path);
    // Read through a new connection, which proves that the statistics reached the file before it
    // was closed.
    expect(file.prepare("SELECT idx FROM sqlite_stat1").pluck().all()).toEqual(["note_size"]);
    file.close();
    expect(console.warn).not.toHaveBeenCalled();
  });

  it("closes and forgets a database that somebody else still reads", async () => {
    const manager = openManager();
    const raw = manager.getRawConnection("notes.db");
    raw.exec("CREATE TABLE note (text TEXT)");
    // Otherwise the checkpoint on closing would wait up to five seconds for the reader.
    raw.pragma("busy_timeout = 0");
    const reader = new Database(manager.getDatabasePath("notes.db"));
    const rows = reader.prepare("SELECT * FROM sqlite_master").iterate();
    // The query begins only with the first step. Left unfinished, it holds a read lock that the
    // checkpoint cannot get past.
    rows.next();

    await manager.closeConnection("notes.db");

    expect(console.warn).toHaveBeenCalledWith(
      "WAL checkpoint failed (continuing with close)",
      expect.objectContaining({ database: "notes.db" }),
    );
    // The failed checkpoint costs a warning only: the handle is closed and forgotten all the same.
    expect([raw.open, manager.hasConnection("notes.db")]).toEqual([false, false]);
    // better-sqlite3 refuses to close a connection while one of its iterators is still running.
    rows.return?.();
    reader.close();
  });

  it("opens a refreshed database anew", async () => {
    const manager = openManager();
    // With nothing open, there is nothing to close, and the answer is true as well.
    expect(manager.refreshConnection("notes.db")).toBe(true);
    expect(manager.hasConnection("notes.db")).toBe(false);
    const before = manager.getRawConnection("notes.db");
    expect(manager.refreshConnection("notes.db")).toBe(true);
    expect(before.open).toBe(false);
    expect(manager.getRawConnection("notes.db").open).toBe(true);
    await manager.closeAllConnections();
  });
});

describe("a file that cannot be used", () => {
  // 39 characters times 50 make 1950 bytes, more than the 100 of an SQLite header, so the file is
  // not refused merely for being short.
  const letters = "Dear diary, this was never a database. ".repeat(50);

  it.each([
    {
      fault: "holds something else",
      spoil: (path: string) => writeFileSync(path, letters),
      message: /the file is damaged or is no database/,
    },
    {
      fault: "lost its end",
      // The blob alone needs over twelve pages of 4096 bytes. Cut to 10,000 bytes, the file keeps
      // two whole pages and a piece, while its header still counts all of them.
      spoil: (path: string) => {
        const database = new Database(path);
        database.exec("CREATE TABLE note (text TEXT); INSERT INTO note VALUES (zeroblob(50000))");
        database.close();
        truncateSync(path, 10_000);
      },
      message: /the file is damaged/,
    },
    {
      fault: "has no table of contents left",
      // The first 100 bytes, the file header, stay valid, so the file still looks like a database.
      // The rest of the first page, where the list of tables begins, is overwritten.
      spoil: (path: string) => {
        const database = new Database(path);
        database.exec("CREATE TABLE note (text TEXT)");
        database.close();
        writeFileSync(path, readFileSync(path).fill(0xaa, 100, 4096));
      },
      message: /the file is damaged/,
    },
  ])("because it $fault is named and left as it was", ({ spoil, message }) => {
    const manager = new ConnectionManager({ appDataPath: tempFolder() });
    const path = manager.getDatabasePath("notes.db");
    spoil(path);
    const before = readFileSync(path);

    // Called once for each expectation below, so repeated attempts must fail alike and still leave
    // nothing behind.
    const open = () => manager.getConnection("notes.db");

    expect(open).toThrow(ConnectionError);
    expect(open).toThrow(path);
    expect(open).toThrow(message);
    expect(readFileSync(path).equals(before)).toBe(true);
    // No log or shared memory file may appear beside it either.
    expect(readdirSync(dirname(path))).toEqual(["notes.db"]);
    expect(manager.hasConnection("notes.db")).toBe(false);
  });

  // A file in WAL mode is the harder case: SQLite normally creates files beside it even for
  // reading.
  it.each(["DELETE", "WAL"])(
    "because it is another program's, in %s mode, is left as it was",
    (journalMode) => {
      const manager = new ConnectionManager({ appDataPath: tempFolder() });
      const path = manager.getDatabasePath("actors.db");
      const foreign = new Database(path);
      foreign.pragma(`journal_mode = ${journalMode}`);
      foreign.exec("CREATE TABLE recipe (name TEXT)");
      foreign.close();
      const before = readFileSync(path);

      const open = () => manager.getConnection("actors.db");

      // The tables found are listed in the message. In notes.db, by contrast, the tests make
      // tables of their own and may open it again.
      expect(open).toThrow(`${path}: the file holds other tables (recipe) than expected`);
      expect(readFileSync(path).equals(before)).toBe(true);
      expect(readdirSync(dirname(path))).toEqual(["actors.db"]);
    },
  );

  it("because a page of it is damaged is named by the query that needs the page", async () => {
    const manager = new ConnectionManager({ appDataPath: tempFolder() });
    const path = manager.getDatabasePath("notes.db");
    manager.getConnection("notes.db").run("CREATE TABLE note (text TEXT)");
    manager.getConnection("notes.db").run("INSERT INTO note VALUES ('Dear diary')");
    // Closing brings the row from the log into the main file, where the next line can damage it.
    await manager.closeAllConnections();
    // The first page with the header and the list of tables stays whole, so opening succeeds and
    // only reading the rows meets the damage.
    writeFileSync(path, readFileSync(path).fill(0xaa, 4096));

    const read = () => manager.getConnection("notes.db").all("SELECT * FROM note");

    expect(read).toThrow(`${path}: the file is damaged`);
    // SQLite's own code must survive although the message gains the path.
    expect(read).toThrow(expect.objectContaining({ code: "SQLITE_CORRUPT" }));
    // Unlike the files refused above, this one was opened and has a connection to close.
    await manager.closeAllConnections();
  });

  it("because its folder is missing is named", () => {
    const manager = new ConnectionManager({ appDataPath: join(tempFolder(), "gone") });
    // The folder is not created on the way. The dot after "gone" matches the separator of either
    // platform.
    expect(() => manager.getConnection("notes.db")).toThrow(/gone.notes\.db: .*directory does not exist/);
  });
});
