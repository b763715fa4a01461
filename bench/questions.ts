// Queries as a model writes them, on a vault of a million blocks: checked, and answered and counted in a process of their
// own that sees only the scope, against the bare statements. Each should take at most 1.2 times as long, plus 100 ms.
import { setTimeout } from "node:timers/promises";
import Database from "better-sqlite3";
import { buildCountQuery } from "../src/main/services/agent/workflows/generated-sql/build-count-query.ts";
import {
  injectScopeClauses,
  injectScopeParameters,
} from "../src/main/services/agent/workflows/generated-sql/inject-scope-clauses.ts";
import { validateSql } from "../src/main/services/agent/workflows/generated-sql/validate-sql.ts";
import { FEW_SHOT_SQL_EXAMPLES } from "../src/main/services/agent/workflows/knowledge-query/few-shot-sql-examples.ts";
import { ScopedQueryProcesses } from "../src/main/services/agent/workflows/scoped-query/scoped-query-processes.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { wordOf } from "./support/zipf-text.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const ROUNDS = 7;
/**
 * Together with EXTRA_MS this gives the goal: if the bare statements take 200 ms, the checked ones
 * may take 1.2 * 200 + 100 = 340 ms.
 */
const LONGEST_RATIO = 1.2;
const EXTRA_MS = 100;
/** A process starts while the model is still writing. */
const WRITING_MS = 1500;
const TITLE_WIDTH = 40;

/**
 * The statement SELECT 1 adds nothing to the vault, as these questions need only its blocks.
 */
const path = prepareVault("questions", BLOCKS, "SELECT 1");
const vault = new Database(path, { readonly: true });
const queries = new ScopedQueryProcesses();
/**
 * The order of the examples matters: the first must contain the words "machine learning" and the
 * second an ORDER BY. Otherwise the replacements below leave the text as it is, and different
 * questions would run the same query.
 */
const [topic, newest] = FEW_SHOT_SQL_EXAMPLES.map(({ sql }) => sql);
const searchFor = (word: string) => topic!.replace("machine learning", word);

/**
 * The year is put in front of ORDER BY as a WHERE clause of its own, so the example for the newest
 * blocks must not have one already. Date.UTC gives 1704067200000, in milliseconds.
 */
const QUESTIONS: Readonly<Record<string, string>> = {
  "the newest blocks": newest!,
  "a common word": searchFor(wordOf(20)),
  "a rare word": searchFor(wordOf(5000)),
  "a year": newest!.replace("ORDER BY", `WHERE block.ctime > ${Date.UTC(2024, 0, 1)} ORDER BY`),
};
/**
 * The keys are appended to the question's title. In the second scope, the visible datastores 1 and
 * 3 and the hidden 2 complement each other.
 */
const SCOPES = {
  "": { scope: [], hiddenDatastoreIds: [] },
  ", in two datastores": {
    scope: [{ clause: "block.datastore IN (?, ?)", params: [1, 3] }],
    hiddenDatastoreIds: [2],
  },
};

console.log(`${" ".repeat(TITLE_WIDTH)}        bare     checked`);
for (const [question, sql] of Object.entries(QUESTIONS)) {
  for (const [where, { scope, hiddenDatastoreIds }] of Object.entries(SCOPES)) {
    // Both measurements call this within their timed part, so rewriting the query weighs on both
    // alike. The parameters are derived from the query as it was before the scope clauses went in.
    const prepare = () => {
      const scoped = injectScopeClauses(sql, scope);
      return {
        sql: scoped,
        countSql: buildCountQuery(scoped),
        parameters: injectScopeParameters(sql, [], scope),
      };
    };
    // Rows and count are both fetched on this thread, without validation and without another
    // process.
    const bare = await measureMedian(async () => {
      const query = prepare();
      vault.prepare(query.sql).all(...query.parameters);
      vault.prepare(query.countSql).get(...query.parameters);
    });
    const checked = await measureMedian(async () => {
      // A refused query stops the whole benchmark, so no time is ever reported for a question that
      // was not answered.
      if (!validateSql(sql).valid) throw new Error(`The query is refused: ${sql}`);
      await queries.ask({ ...prepare(), databasePath: path, scope, hiddenDatastoreIds });
    }, haveQueryWritten);
    const columns = [bare, checked].map((ms) => `${ms.toFixed(1)} ms`.padStart(12)).join("");
    const verdict = checked > LONGEST_RATIO * bare + EXTRA_MS ? "  beyond the goal" : "";
    console.log(`${(question + where).padEnd(TITLE_WIDTH)}${columns}${verdict}`);
  }
}
vault.close();

/**
 * Runs before each checked round but outside its timing, so the start of a process is not counted
 * as long as it fits into the wait.
 */
async function haveQueryWritten(): Promise<void> {
  queries.prepare();
  await setTimeout(WRITING_MS);
}

async function measureMedian(work: () => Promise<void>, getReady?: () => Promise<void>): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < ROUNDS; round += 1) {
    await getReady?.();
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  // Of seven sorted times, index 3 is the middle one, with three on either side.
  return times.toSorted((one, other) => one - other)[Math.floor(ROUNDS / 2)]!;
}
