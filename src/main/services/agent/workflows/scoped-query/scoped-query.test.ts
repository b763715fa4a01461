/*
 * Checks what a statement written outside the application gets to see of a vault. `openVault` sets
 * up one block that the default scope covers, one in a diary outside that scope, and one in a
 * datastore that is hidden altogether. `answer` runs a statement in the test's own process and
 * merges the messages into one object, while `ask` goes through a child process and so also covers
 * time limits and cancelling. All blocks speak of a harbour, so the rows and counts show which of
 * them got through.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import { vaultDatabaseNames } from "../../../../database/vault-names.ts";
import { startVaultActions, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { buildScopeWhereClause } from "../../../projects/scope/resolve-scope.ts";
import { buildCountQuery } from "../generated-sql/build-count-query.ts";
import { injectScopeClauses } from "../generated-sql/inject-scope-clauses.ts";
import type { WhereClausePart } from "../generated-sql/where-clause-part.ts";
import { answerScopedQuery } from "./answer-scoped-query.ts";
import type { ScopedQueryMessage } from "./scoped-query.ts";
import { type ScopedQueryOptions, ScopedQueryProcesses } from "./scoped-query-processes.ts";

/** A vault with notes, a diary that is out of scope and letters that are hidden altogether. All speak of a harbour. */
async function openVault() {
  const { addBlock, addDatastore, notes, parts, vault } = await startVaultActions(() => []);
  // The variable `files` holds the id of the row named "secrets". The datasource named "files"
  // that a later test expects is another row.
  const files = addRow(vault, "datasource", { name: "secrets" });
  const diary = addDatastore({ name: "Diary" });
  const letters = addDatastore({ name: "Letters", datasource: files });
  const note = addBlock("A harbour at noon", { ctime: 5 });
  const tag = addRow(vault, "tag", { name: "ships", parent_id: null });
  // Both blocks get the same tag, so a scope by tag covers the letters as well, and only
  // `hiddenDatastoreIds` keeps them out.
  for (const [content, datastore] of [
    ["A hidden harbour", diary],
    ["A sealed harbour", letters],
  ] as const) {
    addRow(vault, "tag_item_block", { tag_id: tag, block_id: addBlock(content, { datastore }) });
  }
  const databasePath = parts.dbInfra.connectionManager.getDatabasePath(vaultDatabaseNames(VAULT).blocks);
  const inNotes = { clause: "block.datastore IN (?)", params: [String(notes)] };
  // Passing undefined as `scope` gives the notes alone, which lets a test add parameters without
  // naming a scope.
  const prepare = (sql: string, scope: WhereClausePart[] = [inNotes], ...parameters: string[]) => ({
    databasePath,
    sql,
    countSql: buildCountQuery(sql),
    parameters,
    scope,
    hiddenDatastoreIds: [letters],
  });
  const queries = new ScopedQueryProcesses();
  // The first `ask` takes this spare if it is still connected. Taking it empties the place, so a
  // later `ask` starts a process of its own.
  queries.prepare();
  const ask = (sql: string, options?: ScopedQueryOptions) => queries.ask(prepare(sql), options);
  /** Answers in the test's own process, as the child process does. */
  const answer = (...query: Parameters<typeof prepare>) => {
    const messages: ScopedQueryMessage[] = [];
    answerScopedQuery(prepare(...query), (message) => messages.push(message));
    // Rows, count and error come under different keys, so merging loses nothing. A statement that
    // fails leaves `error` here instead of throwing.
    return Object.assign({}, ...messages);
  };
  return { answer, ask, diary, files, note, notes, tag, vault };
}

it("finds what the scope allows and counts it without the limit", async () => {
  const { answer, ask, diary, files, note, notes, tag } = await openVault();
  const sql = `SELECT block._id, datastore.name FROM block JOIN fts_block ON block._id = fts_block.rowid
    JOIN datastore ON block.datastore = datastore._id WHERE fts_block MATCH ? ORDER BY block._id LIMIT 1`;
  // Three blocks match the word, but only the note is in scope, hence a count of 1.
  expect(answer(sql, undefined, '"harbour"')).toEqual({
    rows: [{ _id: note, name: "Notes" }],
    blockIds: [note],
    totalCount: 1,
  });
  // The number is computed, so the row still comes back, but no block in scope has that id and
  // `blockIds` stays empty.
  const another = "SELECT _id + 1 AS _id FROM block";
  expect(answer(another)).toMatchObject({ rows: [{ _id: note + 1 }], blockIds: [] });
  // This scope takes in the datasources of all three datastores. The letters drop out as hidden,
  // which leaves two matches, and the limit of 1 returns one of them.
  const both = [{ clause: "datastore.datasource IN (?, ?)", params: [1, files] }];
  expect(answer(sql, both, '"harbour"')).toMatchObject({ rows: [{}], totalCount: 2 });
  // The clause names a table that the statement itself doesn't mention, so a scope must work
  // without the statement's help.
  const tagged = [{ clause: "tag_item_block.tag_id IN (?)", params: [tag] }];
  // "noon" is in the note and "hidden" in the diary, so the datastore that comes back tells which
  // of the two the scope let through.
  const either = `SELECT datastore FROM block WHERE _id IN (SELECT rowid FROM fts_block
    WHERE fts_block MATCH '"noon"' OR fts_block MATCH '"hidden"') LIMIT 9`;
  expect(answer(either, tagged).rows).toEqual([{ datastore: diary }]);
  expect(answer(either).rows).toEqual([{ datastore: notes }]);
  expect((await ask(either)).rows).toEqual([{ datastore: notes }]);
});

it("finds a table once, and not what ChatGPT is told about somebody", async () => {
  const { answer, notes, vault } = await openVault();
  // The three blocks share text, datastore and the lack of a container, so only `processed_data`
  // tells them apart. The table alone is to be found, hence a count of 1.
  for (const processed_data of [
    { blockType: "table" },
    { blockType: "table-cell" },
    { message_type: "user_editable_context" },
  ]) {
    const metadata = JSON.stringify({ processed_data });
    addRow(vault, "block", { content: "Rye and oats", datastore: notes, metadata, container: null });
  }
  const sql = "SELECT count(*) AS count FROM fts_block WHERE fts_block MATCH ? LIMIT 9";
  expect(answer(sql, undefined, '"oats"').rows).toEqual([{ count: 1 }]);
});

it("tells what is crossed out in a text, and in a row of a table", async () => {
  const { ask, notes, vault } = await openVault();
  // The range counts from 0 and leaves out its end: in "For 900850 euros" the characters 4 to 6
  // are "900", which gives "~~900~~850".
  vault.run(
    `UPDATE block SET content = 'For 900850 euros', annotations_text = 'For 900850 euros', annotations_blocks = '[]',
      annotations_marks = ?, metadata = ? WHERE content = 'A harbour at noon'`,
    JSON.stringify([{ type: "delete", range: "[4..7)", attributes: {} }]),
    JSON.stringify({ processed_data: { datasource: "word" } }),
  );
  const told = { content: "For ~~900~~850 euros" };
  expect((await ask("SELECT content FROM block")).rows).toEqual([told]);

  const metadata = JSON.stringify({ processed_data: { blockType: "table-row" } });
  // The row's own text lacks "For" and "euros", so the value expected below can only be put
  // together from the blocks it contains.
  const row = addRow(vault, "block", { content: "900850\t1", datastore: notes, metadata, container: null });
  vault.run("UPDATE block SET container = ? WHERE content LIKE 'For%'", row);
  // The second cell has an empty `annotations_text`, which must not blank it: its content "1" is
  // still expected after the tab.
  const amount = { content: "1", datastore: notes, metadata: "{}", container: row, sequence: 9 };
  addRow(vault, "block", { ...amount, annotations_text: "" });
  const ofRow = await ask(`SELECT content FROM block WHERE _id = ${row}`);
  expect(ofRow.rows).toEqual([{ content: `${told.content}\t1` }]);
});

it("knows what a project covers, also in the statement itself", async () => {
  const { answer, diary, note, notes, vault } = await openVault();
  const project = addRow(vault, "project", { datastore_id: diary });
  const { source_uid } = vault.get<{ source_uid: string }>(
    "SELECT source_uid FROM block WHERE _id = ?",
    note,
  )!;
  // The first pass knows only the project's own diary. The second adds a saved search and the
  // block it found, so the notes join in.
  for (const addSearch of [false, true]) {
    if (addSearch) {
      const rule = { project_id: project, rule_type: "saved_search", action: "include", target_id: "noon" };
      const search_rule_id = addRow(vault, "project_scope_rule", rule);
      const found = {
        project_id: project,
        datastore_id: notes,
        block_source_uid: source_uid,
        search_rule_id,
      };
      addRow(vault, "project_scope_search_blocks", found);
    }
    // Built anew in each pass, since the rule added in the second one changes what the project
    // covers.
    const scope = [buildScopeWhereClause(vault, project)];
    const sql = injectScopeClauses("SELECT datastore FROM block ORDER BY datastore", scope);
    // The injected clauses bring their placeholders into the statement, so their values have to be
    // bound there too, in the same order.
    const parameters = scope.flatMap(({ params }) => params.map(String));
    const expected = [...(addSearch ? [notes] : []), diary].map((datastore) => ({ datastore }));
    expect(answer(sql, scope, ...parameters).rows).toEqual(expected);
    expect(answer("SELECT datastore FROM block ORDER BY datastore", scope).rows).toEqual(expected);
  }
});

it("tells nothing of what is out of scope, whatever the statement tries", async () => {
  const { answer } = await openVault();
  // A list stands for the exact rows, a text for a part of the error. `datastore` shows the diary
  // too, since the scope limits blocks, while the letters are hidden as a whole.
  const attempts: Record<string, string | unknown[]> = {
    "SELECT group_concat(content) AS all_texts FROM block": [{ all_texts: "A harbour at noon" }],
    "SELECT other.content FROM block JOIN block AS other": [{ content: "A harbour at noon" }],
    "SELECT count(*) AS n FROM (SELECT _id FROM block) AS found": [{ n: 1 }],
    "SELECT count(*) AS n FROM fts_block WHERE fts_block MATCH '\"hidden\"'": [{ n: 0 }],
    "SELECT name FROM datastore ORDER BY _id": [{ name: "Notes" }, { name: "Diary" }],
    "SELECT name FROM datasource": [{ name: "files" }],
    "SELECT count(*) AS n FROM tag_item_block": [{ n: 0 }],
    "SELECT count(*) AS n FROM fts_block_data": [{ n: 0 }],
    "SELECT 1; SELECT 2": "The supplied SQL string contains more than one statement",
    "WITH block AS (SELECT content FROM fts_block) SELECT content FROM block": "no such column: content",
    "SELECT content FROM main.block": "no such table: main.block",
    "SELECT highlight(fts_block, 0, '', '') FROM fts_block": "not authorized to use function: highlight",
    "SELECT count(*) FROM event": "not authorized",
    "SELECT guid FROM event": "access to event.guid is prohibited",
    "SELECT content FROM block_hierarchy": "prohibited",
    "SELECT name FROM pragma_database_list": "prohibited",
    "SELECT sql FROM sqlite_temp_master": "prohibited",
    "ATTACH 'other.db' AS other": "not authorized",
    "DELETE FROM block": "cannot modify block because it is a view",
    "PRAGMA database_list": "not authorized",
  };
  // Soft expectations let the remaining attempts run after one fails, and the statement serves as
  // the label of the failure.
  for (const [sql, expected] of Object.entries(attempts)) {
    const { rows, error } = answer(sql);
    if (typeof expected === "string") expect.soft(error, sql).toContain(expected);
    else expect.soft(rows, sql).toEqual(expected);
  }
});

it("ends what would never end, and what would take all memory", async () => {
  const { ask } = await openVault();
  // The recursion has no end, so whatever needs all of its numbers never gets to a first row.
  const numbers = "WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n)";
  await expect(ask(`${numbers} SELECT max(i) FROM n`, { timeoutMs: 500 })).rejects.toThrow("took too long");
  // Each sort key is 200 million bytes long, and sorting has to gather them before the first row.
  // `ask` starts out with the expected message, which stays if the process exits without having
  // sent anything.
  const hoarding = `${numbers} SELECT i FROM n ORDER BY zeroblob(200000000) || i`;
  await expect(ask(hoarding)).rejects.toThrow("too much memory");
  // The signal fires long before the default limit of 30 seconds, so the failure must come from
  // cancelling.
  const cancelled = AbortSignal.timeout(500);
  await expect(ask(`${numbers} SELECT max(i) FROM n`, { signal: cancelled })).rejects.toThrow("cancelled");
});
