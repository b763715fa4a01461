/*
 * Exercises `WorkerDbClient` on real database files: its life cycle, results, rollback, locking,
 * compiling, reports and debug output. Tests get their clients from `connect`, which also creates
 * the table, except for the first, which opens and closes one by hand. Clients within one test
 * share a file, which lets one observe the locks and rows of another.
 */
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { tempFolder } from "../testing/temp-infrastructure.ts";
import { WorkerDbClient, type WorkerDbClientConfig } from "./worker-db-client.ts";
import type { StatementSpan, TransactionSpan } from "./worker-db-instrumentation.ts";

let dbPath: string;

beforeEach(() => {
  // A new path for each test, so no rows carry over.
  dbPath = join(tempFolder(), "vault.db");
});

/**
 * Creating the table goes through `execute`, so a given instrumentation sees that statement as
 * well. `IF NOT EXISTS` lets a second client join the same file.
 */
async function connect(config: Partial<WorkerDbClientConfig> = {}): Promise<WorkerDbClient> {
  const client = new WorkerDbClient({ dbPath, ...config });
  await client.connect();
  onTestFinished(() => client.close());
  await client.execute("CREATE TABLE IF NOT EXISTS block (_id INTEGER PRIMARY KEY, content TEXT UNIQUE)");
  return client;
}

const INSERT = "INSERT INTO block (content) VALUES (?)";

function contentsOf(client: WorkerDbClient): unknown[] {
  // Sorted by row id, which here is the order of insertion.
  return client.executeSync("SELECT content FROM block ORDER BY _id").rows.map(({ content }) => content);
}

describe("WorkerDbClient", () => {
  it("opens its connection once, sets it up, and can be opened again", async () => {
    const client = new WorkerDbClient({ dbPath, busyTimeoutMs: 250 });
    // Closing a client that was never opened must do nothing.
    await client.close();
    expect(() => client.raw).toThrow("Client not connected. Call connect() first.");
    await expect(client.execute("SELECT 1")).rejects.toThrow("Client not connected");
    await client.connect();
    await expect(client.connect()).rejects.toThrow("Client already connected");
    const pragma = (name: string) => client.raw.pragma(name, { simple: true });
    // Checks the settings on the live connection; 250 shows that the configured timeout replaced
    // the default.
    expect(["journal_mode", "foreign_keys", "synchronous", "busy_timeout"].map(pragma)).toEqual([
      "wal",
      1,
      1,
      250,
    ]);
    await client.close();
    await client.connect();
    await client.close();
  });

  it("gives what a statement reads or changes", async () => {
    const client = await connect();
    await expect(client.execute(INSERT, ["a"])).resolves.toEqual({
      rows: [],
      changes: 1,
      lastInsertRowid: 1,
    });
    // The insert before had row id 1, yet a read reports 0 for both numbers.
    const read = { rows: [{ content: "a" }], changes: 0, lastInsertRowid: 0 };
    expect(client.executeSync("SELECT content FROM block", [])).toEqual(read);
  });

  it("keeps all of a batch or nothing", async () => {
    const client = await connect();
    const first = { sql: INSERT, args: ["a"] };
    const second = { sql: "SELECT count(*) AS count FROM block" };
    // The second run of the same insert breaks the unique constraint, so the row of the first has
    // to vanish too.
    await expect(client.batch([first, first])).rejects.toThrow("UNIQUE");
    expect(contentsOf(client)).toEqual([]);
    // The count is 1 because a later statement of a batch sees what an earlier one wrote.
    await expect(client.batch([first, second])).resolves.toMatchObject([
      { changes: 1 },
      { rows: [{ count: 1 }] },
    ]);
  });

  it("undoes a failed transaction, and one whose function waits for something", async () => {
    const client = await connect();
    const failing = client.transaction((transaction) => {
      transaction.execute(INSERT, ["a"]);
      throw new Error("no more");
    });
    await expect(failing).rejects.toThrow("no more");

    // The function runs up to its `await` and has inserted "b" by then. The promise it returns
    // makes the client throw inside the transaction, which undoes "b"; "c" must not arrive
    // afterwards either.
    const waiting = client.transaction(async (transaction) => {
      transaction.execute(INSERT, ["b"]);
      await Promise.resolve();
      transaction.execute(INSERT, ["c"]);
    });
    await expect(waiting).rejects.toThrow("Transaction function must use synchronous operations.");
    expect(contentsOf(client)).toEqual([]);
  });

  it("can read first and write later while others write", async () => {
    const client = await connect();
    // With the default timeout the refused write below would wait 30 seconds before it failed.
    const other = await connect({ busyTimeoutMs: 1 });
    client.transactionSync((transaction) => {
      transaction.execute("SELECT * FROM block");
      // The transaction has only read so far, yet others are already locked out: the write lock is
      // taken at its start, so the later insert can't fail for want of it.
      expect(() => other.raw.prepare(INSERT).run("other")).toThrow("database is locked");
      transaction.execute(INSERT, ["own"]);
    });
    expect(contentsOf(other)).toEqual(["own"]);
  });

  it("compiles a text once per transaction", async () => {
    const client = await connect();
    // Set after connecting, so the statements of the set-up aren't counted.
    const prepare = vi.spyOn(client.raw, "prepare");
    for (const round of ["a", "b"]) {
      client.transactionSync((transaction) => {
        for (let index = 0; index < 100; index += 1) transaction.execute(INSERT, [`${round}${index}`]);
      });
    }
    // 200 inserts in two transactions: one compilation for each transaction, none shared between
    // them.
    expect(prepare).toHaveBeenCalledTimes(2);
  });

  it("reports every statement and transaction, failed ones too", async () => {
    const statements: StatementSpan[] = [];
    const transactions: TransactionSpan[] = [];
    const client = await connect({
      instrumentation: {
        onStatementSpan: (span) => statements.push(span),
        onTransactionSpan: (span) => transactions.push(span),
        currentStage: () => "persist",
      },
    });
    // Drops the reports that connecting and creating the table have left.
    statements.length = 0;
    await client.execute(`select\n  '${"x".repeat(500)}' AS text`);
    // Two values for one placeholder: the statement compiles but can't be bound, so its failed
    // report still knows the kind and the number of arguments.
    await expect(client.batch([{ sql: INSERT, args: [1, 2] }])).rejects.toThrow();
    expect(statements).toMatchObject([
      { operation: "execute", stage: "persist", sqlKind: "SELECT", reader: true, rowCount: 1, argsCount: 0 },
      { operation: "batch", sqlKind: "INSERT", changes: 0, argsCount: 2, errorMessage: expect.any(String) },
    ]);
    expect(statements[0]!.sqlPreview).toMatch(/^select 'x+$/);
    // `select '` takes 8 characters, which leaves room for 232 of the 500 letters and none for the
    // closing quote.
    expect(statements[0]!.sqlPreview).toHaveLength(240);
    // The failed batch is reported too, while the plain `execute` before it opened no transaction.
    expect(transactions).toMatchObject([{ operation: "batch", stage: "persist" }]);
  });

  it("never prints a value", async () => {
    const debug = vi.spyOn(console, "debug").mockReturnValue();
    const client = await connect({ debug: true });
    await client.execute(INSERT, ["secret"]);
    // Type and length of a value may be printed, the value itself may not.
    expect(debug).toHaveBeenLastCalledWith("[WorkerDbClient] Execute:", INSERT, [
      "[redacted:string length=6]",
    ]);
    debug.mockRestore();
  });
});
