/*
 * Runs the lexical search action against a test vault, from the request to the finished answer.
 * Blocks and datastores are added first, then searches are made as a user or an agent, and hits,
 * limitations and summary are compared. The tests cover what a hit tells, who may see what,
 * narrowing by time, paging, repeated messages and what is kept in receipts. Each test starts its
 * own vault, so ids and counts don't carry over.
 */
import { expect, it, vi } from "vitest";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import {
  AGENT,
  agentOf,
  startVaultActions,
  USER,
  VAULT,
} from "../../block-navigation/testing/start-vault-actions.ts";
import { hashSearchQuery } from "../../search/clusters/search-cluster-detected.ts";
import { createLexicalSearchAction } from "./create-lexical-search-action.ts";
import type { LexicalSearchOutput } from "./lexical-search-schemas.ts";

/**
 * Gives the vault's helpers together with a search function and the spy that receives cluster
 * events, so that a test can look at the answer and at what was published.
 */
async function startSearch() {
  const publishClusterEvent = vi.fn();
  const vault = await startVaultActions((parts) => [
    createLexicalSearchAction({ ...parts, publishClusterEvent }),
  ]);
  // Input is spread last, so a test can name another vaultId. The cast fits answers with hits; a
  // refusal comes back as text, which the toContain checks rely on.
  const search = async (input: object, caller = USER) =>
    (await vault.ask("vault.search.lexical", { vaultId: VAULT, ...input }, caller)) as LexicalSearchOutput;
  return { ...vault, publishClusterEvent, search };
}

/**
 * Sorted by number, because rank order isn't what these tests are about. Without the comparison
 * toSorted would compare as text and put 10 before 9.
 */
const idsOf = ({ hits }: LexicalSearchOutput) => hits.map(({ id }) => id).toSorted((a, b) => a - b);

it("tells of each hit what an agent needs to go on", async () => {
  const { addBlock, notes, publishClusterEvent, search } = await startSearch();
  // Eight components against a limit of 2: the hit keeps the first two and gives 8 as the total.
  const components = Array.from({ length: 8 }, (_, index) => ({ index }));
  // The key original must be gone from the hit's meta, while kind stays as it is.
  const metadata = JSON.stringify({ original: "raw", component_entities: components, kind: "note" });
  // Times are milliseconds since 1970, so 0 and 1000 come back as the first moment of that year
  // and one second later.
  const root = addBlock("# Harbours\nThe old harbour", { ctime: 0, mtime: 1000, metadata, source_uid: "a" });
  const child = addBlock("The new harbour", { root_id: root, container: root, id_path: '["a"]' });
  const answer = await search({ query: "harbour", componentEntitiesLimit: 2 });
  expect(answer).toMatchObject({
    derivation_method: "lexical-match",
    scope: { applied_filters: { query: "harbour", predicates: [] }, datastores_searched: [notes] },
    limitations: [],
    summary: { paginationMode: "page", pageCount: 1, returnedCount: 2, hasMore: false },
  });
  // Compared with toEqual, so a field that appears in the hit unexpectedly fails the test. Only
  // the score is left open.
  expect(answer.hits.find(({ id }) => id === root)).toEqual({
    id: root,
    sourceUid: "a",
    uri: `kestrune://block/${root}`,
    rootAncestorId: root,
    datastoreId: notes,
    datastoreName: "Notes",
    datasourceName: "files",
    ctime: "1970-01-01T00:00:00.000Z",
    mtime: "1970-01-01T00:00:01.000Z",
    excerpt: "Harbours",
    // It goes on below.
    snippet: "# Harbours\nThe old harbour …",
    score: expect.any(Number),
    documentId: root,
    title: "# Harbours",
    meta: { kind: "note", component_entities: components.slice(0, 2), component_entities_total: 8 },
  });
  // The child isn't a root itself, so it names the block above it. The root names itself.
  expect(answer.hits.find(({ id }) => id === child)?.rootAncestorId).toBe(root);
  const [event] = publishClusterEvent.mock.lastCall!;
  expect(event).toMatchObject({
    vaultId: VAULT,
    surface: "in-app",
    primitive: "fts",
    query: { hash: hashSearchQuery("harbour") },
    result: { totalCount: 2 },
  });
  // The event may carry the hash of the query but not its words.
  expect(JSON.stringify(event)).not.toContain("harbour");
});

it("says whose words were found, when they were written and in which document", async () => {
  const { addBlock, search } = await startSearch();
  // With these flags a block stands as a document: what lies in it names it as documentId and
  // takes its title.
  const document = { is_entry: 1, is_boundary: 1 };
  const add = (content: string, metadata: object, values: object = {}) =>
    addBlock(content, {
      metadata: JSON.stringify(metadata),
      ctime: new Date(2024, 0, 5, 10).getTime(),
      ...values,
    });

  const chat = addBlock("Bread", document);
  const turn = { shape: ["chat", "turn", "message", "user"], entity: { type: "Turn", subtype: "user" } };
  const message = add("Why does my sourdough fall?", turn, { container: chat });
  const paragraph = { shape: [...turn.shape, "text"] };
  // The same words as the message that contains it. Five blocks match the query but four hits are
  // expected, as this paragraph is told through its message.
  add("Why does my sourdough fall?", paragraph, { container: message, sequence: 0 });
  // Words of its own, so it stays a hit. It lies two levels below the chat and still gets the
  // chat's title and the speaker of its message.
  const later = add("The sourdough rises first.", paragraph, { container: message, sequence: 1 });
  const sender = { from: "ann@a.org", from_name: "Ann Lee", subject: "Invoice" };
  // The sender stands only in the metadata of the mail. The sentence below has none and must get
  // its speaker from there.
  const mail = add("Invoice", { entity: { type: "Email", properties: sender } }, document);
  const sentence = add("Pay for the sourdough.", {}, { container: mail });
  // Local 09:30 on 15 March, written as UTC. The answer has to turn it back into local time.
  const start = new Date(2024, 2, 15, 9, 30).toISOString();
  const dentist = {
    entity: { type: "Event", properties: { start_datetime: start, location: "Main Street 5" } },
    original: { start },
  };
  // Also has the ctime of 5 January, but its date must be the start of the appointment. It has no
  // speaker.
  const appointment = add("Sourdough fair", dentist, document);

  const { hits } = await search({ query: "sourdough" });
  const told = hits.map(({ id, documentId, title, speaker, date }) => [id, documentId, title, speaker, date]);
  // Both sides are sorted the same way, so the test doesn't depend on rank.
  expect(told.toSorted()).toEqual(
    [
      [message, chat, "Bread", "User", "2024-01-05 10:00"],
      [later, chat, "Bread", "User", "2024-01-05 10:00"],
      [sentence, mail, "Invoice", "Ann Lee (ann@a.org)", "2024-01-05 10:00"],
      [appointment, appointment, "Sourdough fair", undefined, "2024-03-15 09:30"],
    ].toSorted(),
  );
  expect(hits.find(({ id }) => id === appointment)?.appointment).toMatch(
    /^When: Fri, 15 March 2024 at 09:30 .*\nWhere: Main Street 5$/,
  );
});

it("finds for each caller only what is there for it", async () => {
  // Five datastores with one matching block each: the open notes, one denied to AI, an ordinary
  // archive, one being deleted and one of a project.
  const { addBlock, addDatastore, notes, search } = await startSearch();
  const open = addBlock("The harbour");
  const secrets = addDatastore({ ai_access: "denied" });
  const secret = addBlock("A secret harbour", { datastore: secrets });
  const archive = addDatastore();
  const archived = addBlock("An archived harbour", { datastore: archive });
  addBlock("A harbour on its way out", { datastore: addDatastore({ status: "deleting" }) });
  const drafts = addDatastore({ source_domain: "project" });
  addBlock("The harbour in a draft", { datastore: drafts });

  const query = { query: "harbour" };
  // The user sees the denied datastore too, but neither the one being deleted nor the project's
  // draft.
  expect(idsOf(await search(query))).toEqual([open, secret, archived]);
  const forAgent = await search(query, AGENT);
  expect(idsOf(forAgent)).toEqual([open, archived]);
  // The denied datastore isn't listed among those searched either.
  expect(forAgent.scope.datastores_searched).toEqual([notes, archive]);
  // The same user coming through the mcp surface gets what an agent gets, so the surface counts as
  // well as the caller.
  expect(idsOf(await search(query, { ...USER, surface: "mcp" }))).toEqual([open, archived]);
  const projectOnly = { scope: { predicates: [{ type: "project-eq", projectId: 1 }] } };
  // Naming the denied datastore for this agent doesn't open it: only the archived block comes.
  expect(idsOf(await search({ ...query, ...projectOnly }, agentOf(archive, secrets)))).toEqual([archived]);

  const ask = (datastoreIds: number[], caller = AGENT) =>
    search({ ...query, scope: { predicates: [{ type: "datastore-in", datastoreIds }] } }, caller);
  // One datastore is denied, the other doesn't exist. Both must give the same words, or an agent
  // could tell from the answer that the denied one is there.
  for (const id of [secrets, 999]) {
    expect(await ask([id])).toContain(`There is no datastore ${id} here.`);
    // With a usable datastore beside it, the unknown id no longer refuses the search. It becomes a
    // limitation and the rest is searched.
    expect(await ask([id, archive])).toMatchObject({
      hits: [{ id: archived }],
      limitations: [`datastore-not-found:${id}`],
      scope: { datastores_searched: [archive] },
    });
  }
  // Unlike a denied datastore, a project's datastore is named as excluded, both in the limitations
  // and in the scope.
  const exclusions = [`project-datastore-excluded:${drafts}`];
  expect(await ask([drafts, notes])).toMatchObject({
    hits: [{ id: open }],
    limitations: exclusions,
    scope: { datastores_searched: [notes], excluded: exclusions },
  });
  // A vault out of reach gives an empty answer with a limitation, not a refusal in text.
  expect(await search({ ...query, vaultId: "vault-2b" })).toMatchObject({
    hits: [],
    limitations: ["vault-access-denied"],
  });
});

it("narrows by time, pages, and says why it stops", async () => {
  const { addBlock, search } = await startSearch();
  // Block 0 is edited at second 0, block 24 at second 24. Both bounds count, so from 5 to 7
  // seconds there are three: 5, 6 and 7.
  for (let index = 0; index < 25; index += 1) addBlock(`Harbour ${index}`, { mtime: index * 1000 });
  const scope = {
    predicates: [
      { type: "edited-after", ts: "1970-01-01T00:00:05Z" },
      { type: "edited-before", ts: "1970-01-01T00:00:07Z" },
    ],
  };
  const few = await search({ query: "harbour", scope });
  expect(few.hits).toHaveLength(3);
  expect(few.scope.time_range).toEqual({ start: "1970-01-01T00:00:05Z", end: "1970-01-01T00:00:07Z" });

  // The default page holds 20 of the 25, and the cursor names the place after them. The second
  // page has the other 5, and the set of ids shows that none came twice.
  const first = await search({ query: "harbour" });
  expect(first).toMatchObject({
    limitations: ["results-partial:next-cursor-present"],
    summary: { returnedCount: 20, hasMore: true, nextCursor: `${VAULT}:20` },
  });
  const rest = await search({ query: "harbour", cursor: first.summary?.nextCursor });
  expect(rest).toMatchObject({ limitations: [], summary: { returnedCount: 5, hasMore: false } });
  expect(new Set([...idsOf(first), ...idsOf(rest)]).size).toBe(25);
  // Pages of 10, 10 and 5 make three. The end was reached, so there is no limitation.
  const all = await search({ query: "harbour", limit: 10, paginationMode: "exhaustive" });
  expect(all).toMatchObject({ limitations: [], summary: { pageCount: 3, returnedCount: 25 } });
});

it("gives each message once, though what repeats it comes pages later", async () => {
  const { addBlock, search } = await startSearch();
  const metadata = JSON.stringify({ entity: { type: "Turn", subtype: "user" } });
  // Sixty blocks for thirty messages, each with a paragraph of the same words. A message and its
  // paragraph can fall on different pages, so looking for repeats within one page wouldn't be
  // enough.
  for (let index = 0; index < 30; index += 1) {
    // Whoever has sent it stands there too, so it ranks below its paragraph.
    const message = addBlock(`Harbour ${index}`, { metadata, property_text: "Anna Lee" });
    addBlock(`Harbour ${index}`, { container: message });
  }
  const first = await search({ query: "harbour" });
  expect(first.summary).toMatchObject({ returnedCount: 20, hasMore: true });
  const rest = await search({ query: "harbour", cursor: first.summary?.nextCursor });
  expect(rest.summary).toMatchObject({ returnedCount: 10, hasMore: false });
  // Each snippet is one message, so 30 different ones among 20 and 10 hits mean nothing is lost or
  // repeated.
  expect(new Set([...first.hits, ...rest.hits].map(({ snippet }) => snippet)).size).toBe(30);
  // Small pages split more of the pairs, and the walk must still end with 30.
  const all = await search({ query: "harbour", limit: 7, paginationMode: "exhaustive" });
  expect(all.summary).toMatchObject({ returnedCount: 30, hasMore: false });
});

it("refuses what it doesn't understand", async () => {
  const { search } = await startSearch();
  const predicate = { type: "datastore-in", datastoreIds: [1] };
  const twice = { query: "x", scope: { predicates: [predicate, predicate] } };
  // The two predicates are equal, yet they are refused: the type counts, not the values.
  expect(await search(twice)).toContain("Duplicate predicate types are not supported");
});

it("says whether times have left out what has no date", async () => {
  const { addBlock, search } = await startSearch();
  const old = addBlock("An old harbour", { ctime: 5000, mtime: 5000 });
  // Zero in both times stands for an unknown time, not for 1970.
  addBlock("A harbour at an unknown time", { ctime: 0, mtime: 0, is_entry: 1 });
  const ask = async (query: string, type: string, ts: string) => {
    const answer = await search({ query, scope: { predicates: [{ type, ts }] } });
    // Hits and limitations are looked at together, as the note has to appear even where hits were
    // found.
    return [idsOf(answer), answer.limitations];
  };
  const left = ["undated-left-out"];
  expect(await ask("harbour", "edited-before", "2010-01-01T00:00:00Z")).toEqual([[old], left]);
  // The undated block doesn't contain "old", so the times left out nothing that matched and there
  // is no note.
  expect(await ask("old harbour", "edited-before", "2010-01-01T00:00:00Z")).toEqual([[old], []]);
  // The bound is the very moment 0, and the undated block still stays out instead of counting as
  // written then.
  expect(await ask("harbour", "dated-after", "1970-01-01T00:00:00Z")).toEqual([[old], left]);
  // Even an answer without hits says that something undated matched.
  expect(await ask("harbour", "dated-after", "2010-01-01T00:00:00Z")).toEqual([[], left]);
});

it("says that times have left out the rows of tables, which have no dates of their own", async () => {
  const { addBlock, addDatastore, search, vault } = await startSearch();
  const datasource = addRow(vault, "datasource", { name: "filesystem" });
  const datastore = addDatastore({ datasource });
  // Months count from 0, so this is 1 September 2024, two months after the bound used below.
  const saved = Date.UTC(2024, 8, 1);
  const file = addBlock("account.csv", { datastore, ctime: saved, is_entry: 1 });
  const metadata = '{"processed_data":{"blockType":"csv-row"}}';
  // The day in the text is before the bound, but the row has only the time at which its file was
  // saved.
  addBlock("Day: 2024-06-03 | To: Supermarket", { datastore, ctime: saved, container: file, metadata });
  const ask = async (query: string, type: string) =>
    (await search({ query, scope: { predicates: [{ type, ts: "2024-07-01T00:00:00Z" }] } })).limitations;
  expect(await ask("supermarket", "dated-before")).toEqual(["undated-left-out"]);
  expect(await ask("supermarket", "dated-after")).toEqual([]);
  // The file has a date of its own. It is simply later than the bound, and leaving it out needs no
  // note.
  expect(await ask("account", "dated-before")).toEqual([]);
});

it("keeps what was searched for out of receipts", async () => {
  const { addBlock, registry, search } = await startSearch();
  // The block has only one of the three words, so "night" can get into the receipt only from the
  // query itself.
  addBlock("harbour");
  const action = registry.get("vault.search.lexical")!;
  const answer = await search({ query: "harbour at night" });
  // Input and output are cleaned separately, because the answer repeats the query among its
  // applied filters.
  const kept = [
    action.sanitizeInputForReceipt?.({ vaultId: VAULT, query: "harbour at night" }),
    action.sanitizeOutputForReceipt?.(answer),
  ];
  // The hash stays, so receipts of the same query can be matched without its words.
  expect(kept).toMatchObject([
    { query: "[REDACTED]", query_hash: hashSearchQuery("harbour at night") },
    { scope: { applied_filters: { query: "[REDACTED]" } } },
  ]);
  expect(JSON.stringify(kept)).not.toContain("night");
});
