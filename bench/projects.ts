// A project that covers 200 datastores of a vault with a million blocks, and what ten saved searches have found.
// Resolving its scope should take no longer than 100 ms, and so should saving a paragraph of a long document. What counts
// blocks or runs a saved search does so in a thread, and may take longer.
import Database from "better-sqlite3";
import { revisionOf } from "../shared/projects/document-revision.ts";
import { QueryConnection } from "../src/main/database/connection/query-connection.ts";
import { listBlocks } from "../src/main/services/projects/documents/document-blocks.ts";
import { findDocumentRoot, isUsable } from "../src/main/services/projects/documents/document-root.ts";
import { replaceBlocks } from "../src/main/services/projects/documents/replace-blocks.ts";
import { createProjectRows } from "../src/main/services/projects/records/create-project-rows.ts";
import { PROJECT_QUERIES } from "../src/main/services/projects/scope/find-saved-search-blocks.ts";
import { getResolvedScope } from "../src/main/services/projects/scope/resolve-scope.ts";
import {
  getProjectContentScopePreview,
  getProjectScopeManifestPreview,
  getScopeSummary,
} from "../src/main/services/projects/scope/scope-previews.ts";
import { prepareVault } from "./support/prepared-vault.ts";
import { reportAgainstGoal as report } from "./support/report-against-goal.ts";

const BLOCKS = Number(process.argv[2] ?? 1_000_000);
const DATASTORES = 200;
const SEARCHES = 10;
const FOUND_PER_SEARCH = 1000;
const THREAD_GOAL_MS = 500;
const PARAGRAPHS = 2000;

/**
 * The text is left open on purpose: each use adds the limit and the closing parenthesis. With 200
 * it yields the numbers 1 to 200.
 */
const NUMBERS = "WITH RECURSIVE number(n) AS (SELECT 1 UNION ALL SELECT n + 1 FROM number WHERE n <";

/**
 * The statements depend on their order. The rules name project 1, so the project inserted here
 * must be the first in its table. The search rules come after the datastore rules, so that
 * counting back from the highest id lands on a search rule. With a million blocks the last divisor
 * is 1,000,000 / 10 / 1,000 = 100, so every hundredth id is recorded as found.
 */
const PROJECT = `
  INSERT INTO datastore (guid, name, description, status, ctime, mtime, datasource)
    ${NUMBERS} ${DATASTORES}) SELECT 'part-' || n, 'Part ' || n, '', 'active', 1, 1, 1 FROM number;
  UPDATE block SET datastore = (SELECT max(_id) FROM datastore) - _id % ${DATASTORES} WHERE _id % 5 = 0;
  INSERT INTO project (guid, name, datastore_id, ctime, mtime) VALUES ('bench', 'Bench', 1, 1, 1);
  INSERT INTO project_scope_rule (project_id, rule_type, action, target_id, created_at)
    SELECT 1, 'datastore', 'include', _id, 1 FROM datastore;
  INSERT INTO project_scope_rule (project_id, rule_type, action, target_id, created_at)
    ${NUMBERS} ${SEARCHES}) SELECT 1, 'saved_search', 'include', 'search ' || n, 1 FROM number;
  INSERT OR IGNORE INTO project_scope_search_blocks
    (project_id, datastore_id, block_source_uid, search_rule_id, resolved_at)
    SELECT 1, datastore, source_uid, (SELECT max(_id) FROM project_scope_rule) - _id % ${SEARCHES}, 1
    FROM block WHERE _id % ${Math.ceil(BLOCKS / SEARCHES / FOUND_PER_SEARCH)} = 0;`;

const vault = new QueryConnection(new Database(prepareVault("projects", BLOCKS, PROJECT)));
/**
 * The search below uses the first word of a real block, so it looks for something that the vault
 * contains.
 */
const { content } = vault.get<{ content: string }>("SELECT content FROM block WHERE content <> '' LIMIT 1")!;
const [word = ""] = content.split(" ");

// Without a third argument the goal is the helper's own. The four measurements after this one pass
// the longer goal for work done in a thread.
await report("resolve its scope", async () => getResolvedScope(vault, 1));
await report("count what it covers", () => getScopeSummary(vault, 1), THREAD_GOAL_MS);
await report("describe it to its agent", () => getProjectScopeManifestPreview(vault, 1, 12), THREAD_GOAL_MS);
await report("describe it in lists", () => getProjectContentScopePreview(vault, 1, 5), THREAD_GOAL_MS);
const search = { targetId: word, query: word };
await report(
  "run a saved search",
  async () => PROJECT_QUERIES.savedSearchBlocks(vault, search),
  THREAD_GOAL_MS,
);
// The vault is closed on the next line, so the document's saves must be awaited first.
await reportDocument();
vault.raw.close();

async function reportDocument(): Promise<void> {
  // SQLite keeps this setting for each connection and ignores a change inside a transaction, so it
  // comes before the first one.
  vault.raw.pragma("foreign_keys = ON");
  // The inner transaction runs first, since it is an argument: it creates the project, and its
  // result is what the root is looked up by.
  const root = findDocumentRoot(
    vault,
    vault.transaction(() => createProjectRows(vault, { name: "Writing" })),
  );
  if (!isUsable(root)) throw new Error("The project has no document");
  // The index makes both the uid and the text of a paragraph unique within the document.
  const paragraph = (index: number) => ({
    sourceUid: `${root.rootUid} ${index}`,
    content: `${index} ${content}`,
  });
  const rows = Array.from({ length: PARAGRAPHS }, (_, index) => paragraph(index));
  // Each save hands over the whole list, together with the revision of the blocks stored at that
  // moment. Listing them, computing the revision and replacing them share one transaction and all
  // count in the measured time.
  const save = () =>
    vault.transaction(() => replaceBlocks(vault, root, rows, revisionOf(listBlocks(vault, root))));
  // This unmeasured save fills the document with its 2,000 paragraphs, so the first measured one
  // is already an edit.
  save();
  let edits = 0;
  await report("save an edited paragraph", async () => {
    // Each run changes another paragraph and keeps its uid, so no save finds the document
    // unchanged. The count goes up first, so the edits begin at index 1, and it must stay below
    // the number of rows.
    edits += 1;
    rows[edits] = { ...rows[edits]!, content: `Edited ${edits} times` };
    save();
  });
  await report("save a new first paragraph", async () => {
    edits += 1;
    // The counter goes on from the edits above, so after 30 of them the first new paragraph is
    // number 2,031, a uid not yet used. Placed in front, it moves all the others back by one.
    rows.unshift(paragraph(PARAGRAPHS + edits));
    save();
  });
}
