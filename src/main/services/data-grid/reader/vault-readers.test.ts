/*
 * Runs the readers with real threads on a vault file in a temporary folder, while the test keeps
 * its own connection to write with. The cases cover what a thread sees of later writes, how
 * failures come back, which requests are superseded, and when the file is let go. Several of them
 * rely on the order in which requests are made, since the first one starts at once and the others
 * wait.
 */
import { join } from "node:path";
import Database from "better-sqlite3";
import { describe, expect, it, onTestFinished } from "vitest";
import { createBridgeCodec } from "../../../../../shared/bridge-codec.ts";
import { QueryConnection } from "../../../database/connection/query-connection.ts";
import { setUpConnection } from "../../../database/connection/set-up-connection.ts";
import {
  createBlockFts,
  createVaultIndexes,
  createVaultTables,
} from "../../../database/vault/schema/create-vault-schema.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { VaultReaders } from "./vault-readers.ts";

async function openVault() {
  const path = join(tempFolder(), "vault.db");
  const raw = new Database(path);
  setUpConnection(raw);
  const vault = new QueryConnection(raw);
  createVaultTables(vault);
  createVaultIndexes(vault);
  const readers = new VaultReaders();
  // The threads let go of the file before the test's own connection is closed.
  onTestFinished(async () => {
    await readers.shutdown();
    raw.close();
  });
  return { path, vault, readers };
}

describe("VaultReaders", () => {
  it("reads what others have written meanwhile, as a record or as a message to the window", async () => {
    const { path, vault, readers } = await openVault();
    expect(await readers.read(path, "names", undefined)).toMatchObject({ datasourceNames: {} });
    // Written after the thread has opened its connection: the next read has a transaction of its
    // own and so sees the new row.
    addRow(vault, "datasource", { name: "mbox" });
    const names = await readers.read(path, "names", undefined);
    expect(names.datasourceNames).toEqual({ 1: "mbox" });
    const { json } = await readers.readEncoded(path, "names", undefined);
    expect(createBridgeCodec().decode(new TextDecoder().decode(json))).toEqual(names);
  });

  it("fails where an answer can't be sent, and answers the next request", async () => {
    const { path, vault, readers } = await openVault();
    // Valid JSON, but with 50,000 objects inside each other.
    const metadata = `${'{"a":'.repeat(50_000)}1${"}".repeat(50_000)}`;
    const datastore = addRow(vault, "datastore", { metadata, datasource: addRow(vault, "datasource", {}) });
    const blockIds = [addRow(vault, "block", { datastore })];
    const read = () => readers.read(path, "hydrateProvenance", { blockIds, reader: { isForAi: false } });
    await expect(read()).rejects.toThrow();
    vault.run("UPDATE datastore SET metadata = NULL");
    // The same thread answers once the deep value is gone, so the failure hasn't stopped the
    // queue.
    expect(await read()).toMatchObject({ hits: [{ datastoreId: datastore }] });
  });

  it("drops a waiting request when the same view asks anew", async () => {
    const { path, readers } = await openVault();
    const ask = (view?: string) => readers.read(path, "names", undefined, { view });
    // The first request is already running when the second arrives, so it is only flagged, and is
    // answered all the same. The second still waits when the last one for "grid" comes, and is
    // dropped. The requests for "tree" and without a view are left alone.
    const answers = await Promise.allSettled([ask("grid"), ask("grid"), ask("tree"), ask(), ask("grid")]);
    expect(answers.map((answer) => (answer.status === "rejected" ? answer.reason.code : "answered"))).toEqual(
      ["answered", "SUPERSEDED", "answered", "answered", "answered"],
    );
  });

  // On a busy machine a search can be done before it is told to end.
  it("ends a long search when the same view asks anew or nobody waits any more", { retry: 5 }, async () => {
    const { path, vault, readers } = await openVault();
    createBlockFts(vault);
    // The block below gets the id 1024 because 1024 % 1024 is 0, which leaves the decision to
    // `is_still_wanted`. An id of 1023 would give a remainder that counts as true by itself.
    const datastore = addRow(vault, "datastore", { datasource: addRow(vault, "datasource", {}) });
    // Every so many blocks the search looks whether anybody still waits.
    addRow(vault, "block", { _id: 1024, datastore, content: "A loaf of bread" });
    const search = (view: string, query = "of", signal?: AbortSignal) => {
      const request = { database: "", query, sorts: [], pagination: { limit: 10, offset: 0 } };
      return readers.read(path, "search", request, { view, signal });
    };
    // Here the first search is running when the second replaces it, so it has to be ended by its
    // cell. The one for "palette" belongs to another view and just waits its turn.
    const answers = await Promise.allSettled([search("search"), search("search"), search("palette")]);
    expect(answers).toMatchObject([
      { reason: { code: "SUPERSEDED" } },
      { value: { totalCount: 1 } },
      { value: { totalCount: 1 } },
    ]);
    // One signal covers both a running and a waiting read, which end in different ways but with
    // the same code. The third has no signal and is answered.
    const left = new AbortController();
    const abandoned = [
      search("search", "a", left.signal),
      search("palette", "a", left.signal),
      search("other"),
    ];
    left.abort();
    expect(await Promise.allSettled(abandoned)).toMatchObject([
      { reason: { code: "SUPERSEDED" } },
      { reason: { code: "SUPERSEDED" } },
      { value: { totalCount: 1 } },
    ]);
  });

  it("passes on why a query failed, and goes on", async () => {
    const { path, vault, readers } = await openVault();
    vault.run("ALTER TABLE datasource RENAME TO gone");
    // The error is rebuilt from its fields on this side, so the code of SQLite is what can be
    // checked.
    await expect(readers.read(path, "names", undefined)).rejects.toMatchObject({ code: "SQLITE_ERROR" });
    vault.run("ALTER TABLE gone RENAME TO datasource");
    await expect(readers.read(path, "names", undefined)).resolves.toBeDefined();
  });

  it("has let go of the database once it is closed", async () => {
    const { path, vault, readers } = await openVault();
    await readers.read(path, "names", undefined);
    // Leaving the WAL mode needs the database for itself, so this fails as long as the thread has
    // its connection open, and succeeds below once it is closed.
    expect(() => vault.run("PRAGMA journal_mode = DELETE")).toThrow("locked");
    await readers.close(path);
    expect(vault.get("PRAGMA journal_mode = DELETE")).toEqual({ journal_mode: "delete" });
    await readers.shutdown();
    // After a mere `close` a read would start a new reader; after `shutdown` it is refused.
    await expect(readers.read(path, "names", undefined)).rejects.toThrow("no longer read");
  });
});
