/*
 * Tests the scope of projects through the service, on a vault that the testing helpers set up.
 * Each test starts its own project, adds datastores and rules, and then checks the resolved scope,
 * the blocks that the scope's SQL selects, or the previews and lists built on them. Saved searches
 * run after a rule has been added, so tests either poll with vi.waitFor or await searchAnew before
 * they look. Rows are also changed directly in the vault, to see what the service makes of the new
 * state.
 */
import { expect, it, vi } from "vitest";
import type { ProposedScopeRule } from "../../../../../shared/projects/scope-rule.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { PATIENCE, startProjects, toThread, VAULT } from "../testing/start-projects.ts";

/**
 * Starts the service with one project. The datastore of its documents, own, is covered from the
 * start, before there is any rule. The helpers scope and findBlocks throw on a failed answer, so a
 * test stops at the cause instead of comparing undefined.
 */
async function startScope() {
  const projects = await startProjects();
  const { service, vault } = projects;
  const projectId = await projects.addProject();
  const own = (await service.getProjectById(VAULT, projectId)).project!.datastoreId;
  const scope = async () => {
    const answer = await service.resolveProjectScope(VAULT, projectId);
    if (!answer.success) throw new Error(answer.error);
    return answer.scope;
  };
  return {
    ...projects,
    projectId,
    own,
    scope,
    // Rules keep their target as text, so the numbers of datastores and sources are converted
    // here.
    add: (
      action: ProposedScopeRule["action"],
      ruleType: ProposedScopeRule["ruleType"],
      target: number | string,
    ) => service.addScopeRule(VAULT, { projectId, action, ruleType, targetId: String(target) }),
    /** The texts that a query finds within the project. */
    findBlocks: async () => {
      const answer = await service.buildScopeWhereClauseForVault(VAULT, projectId);
      if (!answer.success) throw new Error(answer.error);
      const { clause, params } = answer.whereClause;
      // The clause is run as real SQL, so its placeholders have to agree with params. Blocks
      // without text are left out, and sorting makes the result independent of the order of rows.
      return vault
        .all<{ content: string }>(
          `SELECT content FROM block WHERE content <> '' AND ${clause} ORDER BY content`,
          ...params,
        )
        .map(({ content }) => content);
    },
  };
}

it("Rules decide what a project covers, and exclusions always win", async () => {
  const { add, addDatastore, own, scope, service, projectId, vault } = await startScope();
  // Both datastores belong to one source, so a single rule on the source has to bring in both.
  const mail = addRow(vault, "datasource", { name: "Mail" });
  const letters = addDatastore("Letters", ["a", "b"], mail);
  const bills = addDatastore("Bills", ["c"], mail);
  expect(await scope()).toMatchObject({ datastoreIds: [own], embeddedDatastoreId: own, searchIds: [] });

  const included = await add("include", "datasource", mail);
  expect((await scope()).datastoreIds).toEqual([own, letters, bills]);
  // It is added after the rule, and has to be covered without any change to the rule.
  const later = addDatastore("Later", [], mail);
  expect((await scope()).datastoreIds).toContain(later);
  await add("exclude", "datastore", bills);
  // Excluding the project's own datastore has no effect on the scope: own is still in the next
  // expectation.
  await add("exclude", "datastore", own);
  // The scope loses Bills through a rule and Later through its closed access, though the rule on
  // their source still stands.
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", later);
  expect((await scope()).datastoreIds).toEqual([own, letters]);

  // The rule contributes only the two blocks of Letters. The other two of the four are in the
  // project's own datastore, which no rule brought in.
  expect(await service.getScopeSummary(VAULT, projectId)).toMatchObject({
    summary: {
      datastoreIds: [own, letters],
      totalBlockCount: 4,
      ruleContributions: [{ ruleType: "datasource", targetId: String(mail), blockCount: 2 }],
    },
  });
  // Two different refusals: the same rule once more, and the opposite action on a target that
  // already has a rule.
  expect(await add("include", "datasource", mail)).toEqual({ success: false, error: "Rule already exists" });
  expect(await add("include", "datastore", bills)).toEqual({
    success: false,
    error: `Contradictory rule exists: datastore:${bills} already has an exclude rule`,
  });
  const ruleId = included.success ? included.rule._id : 0;
  // Mail was added first, yet is expected last once its priority is 5. "Garden [Internal]" is the
  // name shown for the project's own datastore, from the rule that excludes it.
  await service.updateScopeRule(VAULT, projectId, ruleId, { priority: 5 });
  const { rules } = await service.listScopeRulesWithPreview(VAULT, projectId);
  expect(rules.map(({ targetName }) => targetName)).toEqual(["Bills", "Garden [Internal]", "Mail"]);
  // A rule can't be removed by way of another project's number. It is still there for the removal
  // that follows.
  expect(await service.removeScopeRule(VAULT, projectId + 1, ruleId)).toMatchObject({
    error: "Rule not found",
  });
  await service.removeScopeRule(VAULT, projectId, ruleId);
  expect((await scope()).datastoreIds).toEqual([own]);
});

it("Saved searches bring in single blocks, but none that is closed to the AI or found by no search", async () => {
  const { add, addDatastore, addProject, findBlocks, projectId, scope, service, vault } = await startScope();
  // This text matches the search, but it is written in another project and must not turn up.
  await service.createDocumentBlock(VAULT, await addProject("Other"), { content: "roses of others" });
  const letters = addDatastore("Letters", ["red roses", "white roses", "ivy"]);
  // This metadata marks a block that searches leave out, although its text contains the word.
  const metadata = JSON.stringify({ processed_data: { message_type: "user_editable_context" } });
  addRow(vault, "block", { content: "I grow roses", datastore: letters, metadata });
  const diary = addDatastore("Diary", ["secret roses"]);
  // The twin has the same source_uid as a block in Letters, but is in a closed datastore. Matching
  // found blocks by source_uid alone would let its text in.
  addRow(vault, "block", { source_uid: "red roses", content: "secret twin", datastore: diary });
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", diary);

  const roses = await add("include", "saved_search", "roses");
  await vi.waitFor(async () => expect(await findBlocks()).toEqual(["red roses", "white roses"]), PATIENCE);
  // The quote is never closed, so this is no valid expression. It brings in nothing here, but it
  // must not keep the next search from running, and it is still listed among searchIds.
  await add("include", "saved_search", '"broken');
  await add("include", "saved_search", "red OR ivy");
  await vi.waitFor(
    async () => expect(await findBlocks()).toEqual(["ivy", "red roses", "white roses"]),
    PATIENCE,
  );
  expect(await scope()).toMatchObject({ searchIds: ["roses", '"broken', "red OR ivy"] });

  // What two searches have found stays when one of them goes.
  if (roses.success) await service.removeScopeRule(VAULT, projectId, roses.rule._id);
  // "white roses" was found by the removed search alone and goes. "red roses" is also found by
  // "red OR ivy" and stays.
  await vi.waitFor(async () => expect(await findBlocks()).toEqual(["ivy", "red roses"]), PATIENCE);
  expect((await scope()).blockSourceUids.toSorted()).toEqual(["ivy", "red roses"]);

  // There is no waiting here: closing the datastores has to empty the scope at the next read,
  // without a new search.
  vault.run("UPDATE datastore SET ai_access = 'denied'");
  expect([await findBlocks(), (await scope()).blockSourceUids]).toEqual([[], []]);
});

it("A saved search covers what the same words find in the window", async () => {
  const { addDatastore, findBlocks, projectId, service, vault } = await startScope();
  const texts = ["To be is the question", "A question of beer", "eggs and milk", "eggs, milk", "breadcrumbs"];
  const letters = addDatastore("Letters", texts);
  const copies = addDatastore("Copies");
  // Another twin, this time in an open datastore: its source_uid equals a matching text, but its
  // own content doesn't match. A block has to be identified by datastore and source_uid together.
  addRow(vault, "block", { source_uid: "eggs, milk", content: "Not a word of it", datastore: copies });
  // Tries one query by itself: the rule is added, the searches are awaited, and the rule is
  // removed so that the next query starts from nothing. Putting the words in metadata.query has
  // them taken as typed, not as an SQLite expression.
  const cover = async (query: string) => {
    const rule = {
      ruleType: "saved_search",
      action: "include",
      targetId: query,
      metadata: { query },
    } as const;
    const added = await service.addScopeRule(VAULT, { projectId, ...rule });
    await service.searchAnew(VAULT);
    const found = await findBlocks();
    if (added.success) await service.removeScopeRule(VAULT, projectId, added.rule._id);
    return found;
  };
  // Both words have to occur, but not side by side. "A question of beer" is not found, as "beer"
  // doesn't count as "be".
  expect(await cover("be question")).toEqual(["To be is the question"]);
  // The comma plays no part, so the text with "and" in its place is found as well.
  expect(await cover("eggs, milk")).toEqual(["eggs and milk", "eggs, milk"]);
  expect(await cover("bread*")).toEqual(["breadcrumbs"]);
  // NOT works as an operator: of the two texts with "question", the one with "beer" is dropped.
  expect(await cover("question NOT beer")).toEqual(["To be is the question"]);
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", letters);
  expect(await cover("bread*")).toEqual([]);
});

it("What an assistant has a project cover is found as typed where SQLite can't read it", async () => {
  const { add, addDatastore, findBlocks, projectId, service } = await startScope();
  // Each has punctuation that people type without a thought but that means something else, or
  // nothing, in a full-text expression. They are added without metadata.query, so the target
  // itself has to be understood.
  const words = ["ada@example.org", "rent-control", "landlord's", "2024-05-01", "meeting?"];
  addDatastore(
    "Letters",
    words.map((word) => `About ${word}`),
  );
  for (const word of words) {
    const added = await add("include", "saved_search", word);
    await service.searchAnew(VAULT);
    expect(await findBlocks()).toEqual([`About ${word}`]);
    // Without the removal, the next word's result would still contain this one's block.
    if (added.success) await service.removeScopeRule(VAULT, projectId, added.rule._id);
  }
});

it("All that a project covers is listed once: what is written in it, what was found, and the latest entries", async () => {
  const { add, addDatastore, projectId, service, vault } = await startScope();
  // The content doubles as source_uid, and values come last so that a test can set any column.
  const addBlock = (content: string, values: object) =>
    addRow(vault, "block", { source_uid: content, content, ...values });
  const letters = addDatastore("Letters");
  const diary = addDatastore("Diary");
  const closed = addDatastore("Closed");
  const folder = addBlock("Folder", { datastore: letters });
  // The folder itself is no entry and is not expected in the list, only the three entries inside
  // it.
  const entry = { datastore: letters, container: folder, is_entry: 1 };
  const old = addBlock("Old", { ...entry, mtime: 1 });
  const late = addBlock("Late", { ...entry, mtime: 3 });
  const oldest = addBlock("Oldest", { ...entry, mtime: 0 });
  // Letters is covered as a whole, so this found text is represented by the entry it is in, Old.
  addBlock("roses", { datastore: letters, container: old, mtime: 1 });
  // Diary is reached only through the search. Both lines with roses are found, one inside the
  // other, and the outer one stands for both. Monday is not listed, because the project covers no
  // more of it than was found.
  const day = addBlock("Monday", { datastore: diary, is_entry: 1, mtime: 5 });
  const line = addBlock("red roses", { datastore: diary, container: day, mtime: 5 });
  addBlock("white roses", { datastore: diary, container: line, mtime: 6 });
  addBlock("secret roses", { datastore: closed, is_entry: 1 });
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", closed);
  await service.createDocumentBlock(VAULT, projectId, { content: "My plan" });
  // A document without any text is left out of the list.
  await service.createDocumentView(VAULT, projectId, "Empty");

  await add("include", "datastore", letters);
  await add("include", "saved_search", "roses");
  await service.searchAnew(VAULT);
  const { rootBlockId } = await service.getDocumentRoot(VAULT, projectId);
  // Documents come first, then what was found by its time: white roses (6) and red roses (5) both
  // give line, and roses (1) gives old. The entries follow as late (3), old (1), oldest (0), where
  // old is dropped because it is already listed.
  expect(await service.listCoveredEntries(VAULT, projectId)).toEqual({
    success: true,
    blockIds: [rootBlockId, line, old, late, oldest],
  });
});

it("No change of a rule has its search look for other words", async () => {
  const { projectId, service } = await startScope();
  const search = { ruleType: "saved_search", action: "include", targetId: "roses" } as const;
  const added = await service.addScopeRule(VAULT, { projectId, ...search, metadata: { query: "roses" } });
  if (!added.success) throw new Error(added.error);
  // The change tries to replace the query and to add a color. Only the color may get through.
  const change = { metadata: { query: "password", color: "red" } };
  await service.updateScopeRule(VAULT, projectId, added.rule._id, change);
  const { rules } = await service.listScopeRulesWithPreview(VAULT, projectId);
  expect(rules).toMatchObject([{ metadata: { query: "roses", color: "red" } }]);
});

it("A search that fails keeps what it had found", async () => {
  const { add, addDatastore, findBlocks, vault } = await startScope();
  addDatastore("Letters", ["roses", "ivy"]);
  await add("include", "saved_search", "roses");
  await vi.waitFor(async () => expect(await findBlocks()).toEqual(["roses"]), PATIENCE);
  // The target is changed directly in the vault to a text with an unclosed quote. Adding the next
  // rule must not lose the block that was found before.
  vault.run(`UPDATE project_scope_rule SET target_id = '"roses'`);
  await add("include", "saved_search", "ivy");
  await vi.waitFor(async () => expect(await findBlocks()).toEqual(["ivy", "roses"]), PATIENCE);
});

it("A block stays while any of the searches finds it", async () => {
  const { add, addDatastore, findBlocks, service, vault } = await startScope();
  addDatastore("Letters", ["ivy"]);
  await add("include", "saved_search", "roses");
  await add("include", "saved_search", "ivy");
  await vi.waitFor(async () => expect(await findBlocks()).toEqual(["ivy"]), PATIENCE);
  // The same block passes from one search to the other: after the change "ivy" no longer finds it,
  // but "roses" does. It has to be kept although one of its searches has dropped it.
  vault.run("UPDATE block SET content = 'roses' WHERE content = 'ivy'");
  await service.searchAnew(VAULT);
  expect(await findBlocks()).toEqual(["roses"]);
});

it("Nobody hears of more than the run may read", async () => {
  const { add, addDatastore, own, projectId, service } = await startScope();
  const letters = addDatastore("Letters", ["roses"]);
  const bills = addDatastore("Bills", ["ivy", "oak"]);
  for (const target of [letters, bills]) await add("include", "datastore", target);
  // The ids say which datastores the run may read. The service takes the limit before them.
  const inspect = (ids?: (number | string)[], limit?: number) =>
    service.getProjectScopeManifestPreview(VAULT, projectId, limit, ids);
  const list = (ids?: (number | string)[]) => service.listScopeRulesWithPreview(VAULT, projectId, {}, 1, ids);

  // The five blocks are two in the project's own datastore, one in Letters and two in Bills.
  expect(await inspect()).toMatchObject({ resolvedCount: 3, totalBlockCount: 5, truncated: false });
  // A negative limit gives an empty sample, and truncated tells that there would have been more.
  expect(await inspect(undefined, -1)).toMatchObject({ sample: [], truncated: true });
  // Ids may be given as text, and "99", which the project doesn't cover, adds nothing.
  expect(await inspect([String(letters), "99"])).toEqual({
    resolvedCount: 1,
    totalBlockCount: 1,
    searchBlockCount: 0,
    sample: [
      {
        datastoreId: letters,
        datastoreName: "Letters",
        datasourceId: expect.any(Number),
        datasourceName: "Letters source",
      },
    ],
    truncated: false,
  });
  // An empty list allows nothing, unlike a missing one, which sets no limit.
  expect(await inspect([])).toMatchObject({ resolvedCount: 0, totalBlockCount: 0 });
  expect((await list([own, letters, bills, 99])).rules).toHaveLength(2);
  // A run that may read only Letters is shown no rules, not even the one on Letters, while the
  // preview still counts that datastore.
  expect(await list([letters])).toMatchObject({ rules: [], preview: { resolvedCount: 1 } });
});

it("Lists tell what there is to search in each project", async () => {
  const { add, addDatastore, addProject, projectId, service } = await startScope();
  const empty = await addProject("Empty");
  addDatastore("Letters", ["roses"]);
  await add("include", "saved_search", "roses");
  const options = { includeContentScopePreview: true, contentScopeSampleLimit: -3 };
  const list = async () => {
    const { projects } = await service.listProjects(VAULT, options);
    return new Map(projects.map(({ _id, contentScope }) => [_id, contentScope]));
  };
  // With nothing but a saved search, the guidance points to the found blocks and not to whole
  // datastores.
  await vi.waitFor(
    async () =>
      expect((await list()).get(projectId)).toMatchObject({
        searchGuidance: "saved-search-block-scope",
        searchBlockCount: 1,
      }),
    PATIENCE,
  );
  await add("include", "datastore", addDatastore("Bills", ["ivy"]));
  const listed = await list();
  // The total of 2 is the found block and the one in Bills. Only Bills counts as a searchable
  // datastore, and the sample is empty because of the negative limit.
  expect(listed.get(projectId)).toMatchObject({
    searchGuidance: "project-eq",
    searchableDatastoreCount: 1,
    searchableDatastoreSample: [],
    totalBlockCount: 2,
    truncated: true,
  });
  // The project's own documents alone don't count as something to search.
  expect(listed.get(empty)).toMatchObject({ searchGuidance: "none", emptyReason: "project-document-only" });
});

it("A new rule tells which conversations it lets read more, and is only tried", async () => {
  const { add, addDatastore, own, projectId, scope, service, vault } = await startScope();
  const letters = addDatastore("Letters");
  const bills = addDatastore("Bills");
  await add("include", "datastore", letters);
  // One thread for each case: no lock, a list without Bills, a list with it, a lock that follows
  // the project, one on another project, and a lock that limits nothing.
  const threads = [
    toThread("new"),
    toThread("narrow", { projectId, datastoreIds: [own, letters] }),
    toThread("wide", { projectId, datastoreIds: [own, letters, bills] }),
    toThread("live", { projectId }),
    toThread("foreign", { projectId: projectId + 1 }),
    toThread("free", {}),
  ];
  const propose = (target: number, action: ProposedScopeRule["action"] = "include", among = threads) =>
    service.detectScopeWideningImpact(
      VAULT,
      projectId,
      { ruleType: "datastore", action, targetId: String(target) },
      among,
    );

  // "live" comes first because threads that follow the project are gathered before those that need
  // the trial. "wide" already has Bills, and "free" has no limit to exceed.
  expect(await propose(bills)).toEqual({
    wouldWiden: true,
    affectedThreadIds: ["live", "narrow", "foreign"],
    unlockedThreadIds: ["new"],
  });
  const search = { ruleType: "saved_search", action: "include", targetId: "roses" } as const;
  // A search may later find blocks in other datastores, so even "wide" is affected now, as its
  // list is fixed.
  expect(await service.detectScopeWideningImpact(VAULT, projectId, search, threads)).toMatchObject({
    affectedThreadIds: ["live", "narrow", "wide", "foreign"],
  });
  const harmless = { wouldWiden: false, affectedThreadIds: [], unlockedThreadIds: [] };
  expect(await propose(bills, "exclude")).toEqual(harmless);
  vault.run("UPDATE datastore SET ai_access = 'denied' WHERE _id = ?", bills);
  // The rule can be added, but a closed datastore doesn't get into the scope. Only "narrow" is
  // asked about, since "live" would count as affected whatever the trial gives.
  expect(await propose(bills, "include", [threads[1]!])).toEqual(harmless);
  // A rule that can't be added makes the call reject, so nobody takes the failure for an answer
  // that nothing widens.
  await expect(propose(letters)).rejects.toThrow("simulated addScopeRule failed — Rule already exists");
  expect((await scope()).datastoreIds).toEqual([own, letters]);
  const [rule] = vault.all<{ _id: number }>("SELECT * FROM project_scope_rule");
  const [, narrow, wide] = threads;
  const included = { ruleType: "datastore", action: "include", targetId: String(letters) } as const;
  // Replaces the rule with an equal one. The old rule has to go first within the trial, or this
  // would fail like the proposal above. The scope ends up the same, so nothing widens.
  const anew = { ...included, withoutRuleIds: [rule!._id] };
  expect(await service.detectScopeWideningImpact(VAULT, projectId, anew, [narrow!, wide!])).toEqual(harmless);
  // The same row with the same _id is still there, so neither the removal nor the addition has
  // outlasted the trial.
  expect(vault.all("SELECT * FROM project_scope_rule")).toEqual([rule]);
});
