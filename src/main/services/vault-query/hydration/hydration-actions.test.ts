/*
 * Asks the hydration actions through the registry and compares what comes back, so that schemas,
 * access, queries and envelope are tried together. Each test calls start for a vault of its own,
 * adds the rows it needs and asks by subject. The expected values also fix rules that no type
 * expresses, such as the order of hits and limitations and which callers learn of which blocks.
 */
import { expect, it } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import {
  AGENT,
  agentOf,
  type Caller,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import { createHydrationActions } from "./create-hydration-actions.ts";

/**
 * One address has a file extension and the other none, as both forms have to be recognised.
 */
const FILE = `res://${"a".repeat(64)}.png`;
const OTHER_FILE = `res://${"b".repeat(64)}`;

interface Answer {
  readonly hits: readonly { readonly id: number }[];
  readonly limitations: readonly string[];
  readonly scope: object;
}

async function start() {
  const started = await startVaultActions(createHydrationActions);
  // Details are spread last, so a test can replace the vault's id with that of another one.
  const hydrate = (subject: string, ids: readonly number[], details: object = {}, caller = USER) =>
    started.ask(`block.hydrate.${subject}`, { vaultId: VAULT, ids, ...details }, caller);
  return { ...started, hydrate };
}

it("tells nothing of blocks that the caller may not see", async () => {
  const { addBlock, addDatastore, hydrate, notes } = await start();
  const block = addBlock("Plan");
  // Marks that can't be parsed would give a limitation with the block's id. On blocks that are to
  // stay hidden, they show whether the content was read before access was decided.
  const damaged = { annotations_marks: "damaged" };
  const doomed = addBlock("Old", { datastore: addDatastore({ status: "deleting" }), ...damaged });
  const secret = addBlock("Secret", {
    datastore: addDatastore({ ai_access: "denied" }),
    metadata: JSON.stringify({ processed_data: { datasource: "word", blockType: "table", file: FILE } }),
    ...damaged,
  });
  // The secret block was added after the plain one but is asked for first, so the hits must follow
  // the order of the question, not that in which blocks were added.
  const ids = [secret, 999, block, doomed];
  const missing = (...missed: readonly number[]) => missed.map((id) => `ids-not-found:${id}`);
  for (const subject of ["content", "context", "provenance", "meaning", "resources"]) {
    const read = async (caller: Caller) => {
      const answer = (await hydrate(subject, ids, {}, caller)) as Answer;
      // Keeps only limitations that name an id: "ids-not-found:999" stays,
      // "content-of-child-blocks-not-included" goes. The same expectation can then serve all
      // subjects.
      const limitations = answer.limitations.filter((text) => text.includes(":"));
      return { found: answer.hits.map(({ id }) => id), limitations, scope: answer.scope };
    };
    // The user may read what is denied to models, but nobody gets a block whose datastore is being
    // deleted.
    expect((await read(USER)).found, subject).toEqual([secret, block]);
    // A denied block, a doomed one and an id that doesn't exist are reported alike, so an agent
    // can't tell which of them exist.
    const withoutSecret = { found: [block], limitations: missing(secret, 999, doomed) };
    const scope = { datastores_searched: [notes] };
    expect(await read(AGENT), subject).toMatchObject({ ...withoutSecret, scope });
    expect(await read(agentOf(notes)), subject).toMatchObject({ ...withoutSecret, scope });
    // An agent that is limited to a datastore without these blocks gets none, and all four ids are
    // missing in the order asked.
    expect(await read(agentOf(77)), subject).toMatchObject({ found: [], limitations: missing(...ids) });
  }
});

// Both events have a start, and only one has a description. A place alone must not set goesOn, or
// a model would read on for nothing.
it("says of an appointment whether its calendar tells more than when and where it is", async () => {
  const { addBlock, hydrate } = await start();
  const start_datetime = "2024-03-01T10:00:00.000Z";
  const addEvent = (details: object) =>
    addBlock("Meeting", {
      metadata: JSON.stringify({
        entity: { type: "Event", properties: { start_datetime, ...details } },
        original: { start: start_datetime },
      }),
    });
  const described = addEvent({ description: "Join: https://example.org/meeting" });
  const plain = addEvent({ location: "Town hall" });
  const { hits } = (await hydrate("content", [described, plain])) as Answer;
  expect(hits).toEqual([
    expect.objectContaining({ id: described, goesOn: true }),
    expect.not.objectContaining({ goesOn: true }),
  ]);
});

it("reads whole texts with their annotations, as far as these are sound", async () => {
  const { addBlock, hydrate } = await start();
  // One character more than an excerpt holds: 241 are cut to 240 and "..." is added, while the
  // block of exactly 240 below keeps its text without dots.
  const long = "x".repeat(241);
  const marks = JSON.stringify([{ type: "bold" }]);
  // The marks are sound and the blocks aren't, so one list must survive the failure of the other.
  // A ctime of 0 has to come out as a date of 1970, not as a missing one.
  const block = addBlock(long, { annotations_marks: marks, annotations_blocks: "{", ctime: 0 });
  // Brackets that are balanced but nested 9999 deep. They count as a parse error too, and the rest
  // of the block is still told.
  const deep = "[".repeat(9999) + "]".repeat(9999);
  const short = addBlock("x".repeat(240), { annotations_blocks: deep });
  expect(await hydrate("content", [block, short])).toEqual({
    hits: [
      expect.objectContaining({
        uri: `kestrune://block/${block}`,
        ctime: "1970-01-01T00:00:00.000Z",
        excerpt: `${"x".repeat(240)}...`,
        content: long,
        annotations: { marks: [{ type: "bold" }], blocks: [] },
      }),
      expect.objectContaining({ excerpt: "x".repeat(240) }),
    ],
    derivation_method: "structural",
    scope: {
      applied_filters: { ids: [block, short] },
      datastores_searched: [expect.any(Number)],
      excluded: [],
    },
    limitations: [
      "content-of-child-blocks-not-included",
      ...[block, short].map((id) => `annotations-parse-error:${id}`),
    ],
  });
  // The refusal comes first, and the base limitation of the subject still follows it.
  const elsewhere = await hydrate("content", [block], { vaultId: "vault-2b" });
  expect(elsewhere).toMatchObject({ hits: [], limitations: ["vault-access-denied", expect.any(String)] });
});

it("tells where blocks stand, and goes on when one can't be read", async () => {
  const { addBlock, addDatastore, hydrate, parts, registry } = await start();
  const top = addBlock("Top");
  const middle = addBlock("Middle", { container: top });
  const block = addBlock("Block", { container: middle });
  const sibling = addBlock("Sibling", { container: middle });
  // The parent and the sibling stay the same whether depth is 1 or 5; only idPath grows.
  const around = { parent: { id: middle, title: "Middle" }, siblings: [{ id: sibling }], children: [] };
  expect(await hydrate("context", [block], { depth: 1 })).toMatchObject({
    hits: [{ ...around, idPath: `${middle}/${block}` }],
  });
  // More depth than there are ancestors is no error: the path ends at the topmost block.
  expect(await hydrate("context", [block], { depth: 5 })).toMatchObject({
    hits: [{ ...around, idPath: `${top}/${middle}/${block}` }],
  });
  // With 0 the block stands alone, though it has a parent and a sibling in the vault.
  expect(await hydrate("context", [block], { depth: 0 })).toMatchObject({
    hits: [{ parent: null, siblings: [], children: [], idPath: `${block}` }],
  });

  // Bytes where text is expected make the reading of this one block fail. The block asked for
  // along with it must still be found, and the missing id is listed before the failed one.
  const damaged = addBlock("", { content: Buffer.from("Damaged"), datastore: addDatastore() });
  const failure = `hydration-error:${damaged}`;
  expect(await hydrate("context", [damaged, 999, top])).toMatchObject({
    hits: [{ id: top }],
    limitations: ["ids-not-found:999", failure],
  });
  // The actions make way for new ones with the same ids, whose read rejects as a whole. The id is
  // then reported just as when only its own block fails.
  registry.deregisterDomain("block");
  const threads = { read: async () => Promise.reject(new Error("The disk is broken")) };
  for (const action of createHydrationActions({ ...parts, threads })) registry.register(action);
  expect(await hydrate("context", [damaged])).toMatchObject({ hits: [], limitations: [failure] });
});

it("tells where blocks come from", async () => {
  const { addBlock, addDatastore, datasource, hydrate, vault } = await start();
  // Both levels have the key a. The datastore's 1 wins over the datasource's 2, and b is taken
  // from the datasource, which gives { a: 1, b: 3 }.
  vault.run("UPDATE datasource SET metadata = ?", JSON.stringify({ a: 2, b: 3 }));
  const imported = { metadata: '{"a":1}', ctime: 0, source_domain: "disk", source_uri: "/notes" };
  const block = addBlock("Plan", { datastore: addDatastore(imported) });
  expect(await hydrate("provenance", [block])).toMatchObject({
    hits: [
      {
        datasourceId: datasource,
        datasourceName: "files",
        sourceDomain: "disk",
        sourceUri: "/notes",
        importedAt: "1970-01-01T00:00:00.000Z",
        importMetadata: { a: 1, b: 3 },
      },
    ],
    limitations: [],
  });
  // With no metadata on either level the key has to be absent, not an empty object.
  vault.run("UPDATE datasource SET metadata = NULL");
  vault.run("UPDATE datastore SET metadata = NULL");
  expect(await hydrate("provenance", [block])).not.toHaveProperty("hits[0].importMetadata");
});

it("tells how the entry of a block is tagged and which projects cover it", async () => {
  const { addBlock, addDatastore, hydrate, notes, vault } = await start();
  // Imported tags may be a list or one text with commas: "paint, done" has to give two tags
  // without the blank.
  const taggedWith = (tags: unknown) => JSON.stringify({ entity: { properties: { tags } } });
  const note = addBlock("Plan", { is_entry: 1, metadata: taggedWith(["urgent", "paint"]) });
  // Has no tags of its own, so what it is expected to have can only come from the note around it.
  const paragraph = addBlock("Buy a brush", { container: note, source_uid: "brush" });
  const letters = addDatastore({ name: "Letters" });
  const letter = addBlock("Dear Ann", {
    datastore: letters,
    is_entry: 1,
    metadata: taggedWith("paint, done"),
  });
  const found = addBlock("Blue paint", { datastore: letters, container: letter, source_uid: "blue" });
  const urgent = { id: addRow(vault, "tag", { name: "urgent" }), name: "urgent" };
  // The note now has "urgent" twice, from its metadata and from the vault's tags. It must appear
  // once, with the id, while "paint" has none.
  addRow(vault, "tag_item_block", { tag_id: urgent.id, block_id: note });

  const ofProjects = { source_domain: "project", ai_access: "denied" };
  // Makes a project with a datastore for its documents and one rule that includes the target. The
  // rule's id is returned because blocks found by a saved search refer to it.
  const addProject = (name: string, ruleType: string, target: number) => {
    const documents = addDatastore(ofProjects);
    const id = addRow(vault, "project", { name, datastore_id: documents });
    const rule = { project_id: id, rule_type: ruleType, action: "include", target_id: String(target) };
    return { documents, project: { id, name }, rule: addRow(vault, "project_scope_rule", rule) };
  };
  const house = addProject("House", "datastore", notes);
  const garden = addProject("Garden", "datastore", notes);
  const colours = addProject("Colours", "saved_search", 0);
  // A saved search covers single blocks, known by datastore and source_uid. Only the block "blue"
  // matches, so its letter is in no project although it contains that block.
  addRow(vault, "project_scope_search_blocks", {
    project_id: colours.project.id,
    search_rule_id: colours.rule,
    datastore_id: letters,
    block_source_uid: "blue",
  });

  const meaningOf = async (ids: readonly number[], caller?: Caller) => {
    const { hits } = (await hydrate("meaning", ids, {}, caller)) as { hits: Record<string, unknown>[] };
    return hits.map(({ tags, projects }) => ({ tags, projects }));
  };
  // Two projects include the notes, and both are expected, in the order in which they were added.
  const ofNote = { tags: [urgent, { name: "paint" }], projects: [house.project, garden.project] };
  const ofLetter = { tags: [{ name: "paint" }, { name: "done" }], projects: [] };
  expect(await meaningOf([note, paragraph, letter, found])).toEqual([
    ofNote,
    ofNote,
    ofLetter,
    { ...ofLetter, projects: [colours.project] },
  ]);
  // An assistant of a project knows of no other.
  expect(await meaningOf([paragraph], agentOf(notes, house.documents))).toEqual([
    { ...ofNote, projects: [house.project] },
  ]);
  // An agent that isn't tied to a project still gets the tags, but no project is named to it.
  expect(await meaningOf([paragraph], AGENT)).toEqual([{ ...ofNote, projects: [] }]);
});

it("knows what somebody has added to a project in an older vault", async () => {
  const { addBlock, addDatastore, hydrate, vault } = await start();
  const block = addBlock("Plan");
  // The table is looked up by the start of its name, so the test doesn't depend on the rest of it.
  const [{ name: table } = { name: "" }] = vault.all<{ name: string }>(
    "SELECT name FROM sqlite_master WHERE type = 'table' AND name LIKE 'project_member%'",
  );
  const move = { id: addRow(vault, "project", { name: "Move", datastore_id: addDatastore() }), name: "Move" };
  // The member's id is stored as text, unlike the numeric id of the block.
  addRow(vault, table, { project_id: move.id, member_type: "block", member_id: String(block) });
  expect(await hydrate("meaning", [block])).toMatchObject({ hits: [{ projects: [move] }] });
  // A vault may lack this table altogether. The query must then answer with no projects instead of
  // failing.
  vault.run(`DROP TABLE ${table}`);
  expect(await hydrate("meaning", [block])).toMatchObject({ hits: [{ projects: [] }] });
});

it("lists the stored files of blocks, those of a Word table with its cells", async () => {
  const { addBlock, hydrate } = await start();
  const metadata = { entity: { variant: "table-row" }, original: { source: "word-ooxml" } };
  // The plain block also names FILE in its text, and here it comes last. The expected [FILE,
  // OTHER_FILE] shows that files of the text come first and that a repeated one is listed once.
  const annotations_blocks = JSON.stringify([{ uri: OTHER_FILE }, { uri: FILE }]);
  const plain = addBlock(`![](${FILE})`, { annotations_blocks });
  // Has the same annotations as the plain block, so that its empty list can only be due to its
  // being a row of a Word table. The limitation with its id says where the files are to be found.
  const row = addBlock("| a |", { annotations_blocks, metadata: JSON.stringify(metadata) });
  expect(await hydrate("resources", [plain, row])).toMatchObject({
    hits: [{ resources: [FILE, OTHER_FILE] }, { resources: [] }],
    limitations: [expect.any(String), `word-descendant-resources-owned-by-child-blocks:${row}`],
  });
});
