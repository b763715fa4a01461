/*
 * Exercises the hybrid search against a temporary vault database that real readers query, while
 * the vector provider, the embedding of the query, the worker pool and the publishing of events
 * are fakes. Each test opens a vault of its own through one helper, may add blocks to it, and
 * pushes onto `found` what the fake provider shall return, the closest first. The search then goes
 * through the service, and its answer is parsed by the response schema before a test looks at it.
 * The clustering flag lives in a cache outside the vault, so it is set again before each test.
 */
import { beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { CentralEventBus } from "../../../core/event-bus/central-event-bus.ts";
import type { ExecutionContext } from "../../../database/context/execution-context.ts";
import { DatabaseAPI } from "../../../database/database-api.ts";
import { tempInfrastructure } from "../../../database/testing/temp-infrastructure.ts";
import { agentContext, appContext, userContext } from "../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { VaultReaders } from "../../data-grid/reader/vault-readers.ts";
import { NothingEmbeddedError } from "../../embeddings/query/nothing-embedded-error.ts";
import { SecureStorageLockedError } from "../../embeddings/query/secure-storage-locked-error.ts";
import { getFlagCache } from "../../settings/flag-cache.ts";
import { createVectorInfrastructure } from "../../vectors/vector-infrastructure.ts";
import type { VectorProviderBase } from "../../vectors/vector-provider-base.ts";
import type { VectorQueryParams } from "../../vectors/vector-record.ts";
import { hashSearchQuery } from "../clusters/search-cluster-detected.ts";
import { type HybridSearchRequest, HybridSearchResponseSchema } from "../hybrid-search.ts";
import { HybridSearchService } from "./hybrid-search-service.ts";

const VAULT = "vault-0b8f2a52-6a5e-4d38-9d0e-3f7d1f9f2c11";
/**
 * As metadata of "bread", this goes with the grouping that the first test expects, where "bread"
 * is the anchor.
 */
const DOCUMENT = { shape: ["document", "container", "file"] };
const FLAG = "search-clustering-enabled";

// One test switches the flag off, and the cache would carry that over into the tests after it.
beforeEach(() => getFlagCache().update("ada", { [FLAG]: true }));

/** A vault with a document about bread, and what the search by meaning finds in it: names of blocks, and whose they are. */
async function openVault() {
  const dbInfra = tempInfrastructure({}, VAULT);
  // The tables have to exist before the rows below are added through the raw connection.
  await initializeVaultDatabase(new DatabaseAPI(appContext(), dbInfra), VAULT);
  const vault = dbInfra.connectionManager.getConnection(`${VAULT}.db`);
  const datasource = addRow(vault, "datasource", {});
  // The datastores share one datasource. What a test passes in `values` is spread last and wins,
  // such as a `guid` or a `status`.
  const addDatastore = (values: object = {}) => addRow(vault, "datastore", { datasource, ...values });
  // Gives the columns plain defaults that `more` may override, and returns the id of the row,
  // which a test can use as the `container` of another block.
  const addBlock = (datastore: number, source_uid: string, content: string, more: object = {}) =>
    addRow(vault, "block", {
      datastore,
      source_uid,
      content,
      id_path: "[]",
      container: null,
      root_id: null,
      metadata: "{}",
      annotations_text: "",
      annotations_blocks: "[]",
      annotations_marks: "[]",
      ...more,
    });
  const notes = addDatastore();
  // The path names ancestors by their `source_uid`, so "dough" and "oven" stand below "bread" and
  // can be grouped under it.
  const below = { id_path: '["bread"]' };
  addBlock(notes, "bread", "About bread", { metadata: JSON.stringify(DOCUMENT), is_boundary: 1 });
  addBlock(notes, "dough", "The dough of bread rests", below);
  addBlock(notes, "oven", "The oven is hot", below);
  // This block has an empty path and belongs to no group. It is also the one block here with the
  // word "noon", which makes it the sure answer to that query.
  addBlock(notes, "train", "It leaves at noon");

  // Read anew at each query, so tests may change it between two searches. A string gives the name
  // of a block alone, an object also the guid of its datastore.
  const found: (string | { readonly blockId: string; readonly datastoreId: string })[] = [];
  const readers = new VaultReaders();
  onTestFinished(() => readers.shutdown());
  // Ignores the embedding and knows no filters, but keeps to `nResults`. That lets tests see
  // whether the service asks for more when too few of the closest are fit to show.
  const query = async (_: string, { nResults }: VectorQueryParams) =>
    found.slice(0, nResults).map((block, index) => {
      // Scores fall by 0.1 with each place: 1, 0.9, 0.8, and so on, reaching 0 at the eleventh and
      // going below it after that.
      const names = typeof block === "string" ? { blockId: block } : block;
      return { id: `${index}`, score: 1 - index / 10, metadata: { ...names, vaultId: VAULT } };
    });
  // The name matters: with "sqlite-vec" the service queries this provider directly, and the fake
  // worker pool goes unused. The cast is needed because just two members of the provider are
  // given.
  const provider = { name: "sqlite-vec", query } as unknown as VectorProviderBase;
  const vectorInfra = createVectorInfrastructure({ provider, eventBus: new CentralEventBus() });
  // The service asserts that vectors are available before it embeds a query, so this comes before
  // the first search.
  vectorInfra.markReady();
  // Tests replace its answer to play a service that fails or hangs, and count its calls.
  const embedQuery = vi.fn(async () => ({ embedding: [1], modelKey: "openai:small", dimensions: 1 }));
  const publishClusterEvent = vi.fn();
  // The short patience keeps the test with the hanging service to about half a second instead of
  // the default fifteen.
  const service = new HybridSearchService({
    dbInfra,
    vectorInfra,
    readers,
    publishClusterEvent,
    queryEmbeddingService: { embedQuery },
    workerPool: { runTask: vi.fn() },
    patienceMs: 500,
  });
  const search = async (
    query: string,
    more: Partial<HybridSearchRequest> & { context?: ExecutionContext } = {},
  ) => {
    // The context is no part of the request, so it is taken out before the rest overrides the
    // defaults.
    const { context, ...wishes } = more;
    const request = { vaultId: VAULT, query, limit: 20, semanticWeight: 0.5, ...wishes };
    const answer = await service.search(context ?? userContext(VAULT), request);
    // Throws where the answer breaks the schema, so each successful search in these tests checks
    // the shape as well.
    const { data, meta } = HybridSearchResponseSchema.parse(answer);
    return { data, meta, uids: data.map(({ sourceUid }) => sourceUid) };
  };
  return { addDatastore, addBlock, found, embedQuery, publishClusterEvent, search };
}

it("joins what is found by word and by meaning, and groups it", async () => {
  const { found, search, publishClusterEvent } = await openVault();
  // No block is called "long gone". It still counts as a vector result (3) and as a candidate (2
  // by word and 3 by meaning, with "dough" in both, make 4), but falls away when the results are
  // loaded, which leaves 3.
  found.push("dough", "oven", "long gone");
  const { uids, meta } = await search("bread");
  // "dough" stands in both lists and gathers a score from each, which puts it first.
  expect(uids).toEqual(["dough", "bread", "oven"]);
  expect(meta).toMatchObject({
    totalResults: 3,
    ftsResultCount: 2,
    vectorResultCount: 3,
    candidatePool: 4,
    modelKey: "openai:small",
    clusters: [
      { anchorSourceUid: "bread", anchorTitle: "About bread", descendantSourceUids: ["dough", "oven"] },
    ],
  });
  expect(meta).not.toHaveProperty("limitations");
  // The event carries a hash of the query in place of its text.
  expect(publishClusterEvent).toHaveBeenCalledExactlyOnceWith({
    vaultId: VAULT,
    surface: "search-modal",
    primitive: "hybrid",
    query: { hash: hashSearchQuery("bread") },
    clustering: expect.objectContaining({ outcome: "clustered", clusterCount: 1, flatBlockCount: 3 }),
    result: { totalCount: 3 },
  });
  // With a weight of 1 the words count for nothing in the score, yet "bread", found by word alone,
  // still comes last instead of vanishing.
  const byMeaning = await search("bread", { semanticWeight: 1 });
  expect(byMeaning.uids).toEqual(["dough", "oven", "bread"]);
});

// The first two errors have limitations of their own; the `TypeError` shows what any other failure
// turns into.
it.each([
  [new SecureStorageLockedError("openai", "key"), "cloud-semantic-search-secure-storage-locked"],
  [new NothingEmbeddedError("Nothing"), "semantic-search-nothing-embedded"],
  [new TypeError("fetch failed"), "semantic-search-unavailable"],
])("finds by word and says so after %s", async (error, limitation) => {
  const { embedQuery, search, publishClusterEvent } = await openVault();
  embedQuery.mockRejectedValue(error);
  // Has to come after the `beforeEach` that switches the flag on, and before the search that reads
  // it.
  getFlagCache().update("ada", { [FLAG]: false });
  const { uids, meta } = await search("noon");
  expect(uids).toEqual(["train"]);
  expect(meta).toMatchObject({ vectorResultCount: 0, modelKey: null, limitations: [limitation] });
  expect(meta).not.toHaveProperty("clusters");
  // The event is published even though nothing was grouped, and says that grouping was disabled.
  expect(publishClusterEvent.mock.lastCall).toMatchObject([
    { clustering: { attempted: false, outcome: "disabled", latencyMs: 0 }, limitations: [limitation] },
  ]);
});

it("does not wait for ever for a service that never answers", async () => {
  const { embedQuery, search } = await openVault();
  // This promise never settles, so the search can end only because its patience runs out.
  embedQuery.mockReturnValue(new Promise(() => {}));
  expect(await search("noon")).toMatchObject({
    uids: ["train"],
    meta: { limitations: ["semantic-search-unavailable"] },
  });
});

it("sends no more of a very long text than a list of results can show", async () => {
  const { addDatastore, addBlock, search } = await openVault();
  // The text has 600,000 characters, so the limit below can be met only if the content is cut.
  addBlock(addDatastore(), "book", "Noon. ".repeat(100_000));
  const { data } = await search("noon");
  expect(JSON.stringify(data).length).toBeLessThan(100_000);
});

it("narrows both ways by source and time before it takes the best", async () => {
  const { addDatastore, addBlock, found, search } = await openVault();
  const letters = addDatastore();
  addBlock(letters, "old letter", "Bread for the journey", { ctime: 1000 });
  addBlock(letters, "new letter", "A warm loaf", { ctime: 2000 });
  // The two closest lie outside the wanted datastore. They must fall away before the limit is
  // applied, or they would take both places.
  found.push("dough", "oven", "old letter", "new letter");
  const ofLetters = { datastoreIds: [letters] };
  expect((await search("bread", { filters: ofLetters, limit: 2 })).uids).toEqual([
    "old letter",
    "new letter",
  ]);
  const filters = { ...ofLetters, timeRange: { start: 1500, end: 2500 } };
  // A limit of 1 asks for the 3 closest first: "dough", "oven" and "old letter", none of which
  // fits source and time. The service then asks for 24, gets all 4, and finds "new letter".
  expect((await search("bread", { filters, limit: 1 })).uids).toEqual(["new letter"]);
});

it("shows nothing that is hidden, whichever way it is found", async () => {
  const { addDatastore, addBlock, found, search } = await openVault();
  // Three reasons to be hidden: the first two hold for the user too, while `ai_access` shuts out
  // the agent alone.
  const datastores = [{ status: "deleting" }, { source_domain: "project" }, { ai_access: "denied" }];
  for (const [index, values] of datastores.entries()) {
    addBlock(addDatastore(values), `hidden ${index}`, "Noon in secret");
    // Each hidden block is offered by meaning as well as by its word, so both ways have to hold it
    // back.
    found.push(`hidden ${index}`);
  }
  const ofUser = await search("noon");
  expect(ofUser.uids.toSorted()).toEqual(["hidden 2", "train"]);
  const ofAgent = await search("noon", { context: agentContext("trusted", VAULT) });
  expect(ofAgent.uids).toEqual(["train"]);
});

it("tells blocks of the same name in several sources apart, by word as by meaning", async () => {
  const { addDatastore, addBlock, found, search } = await openVault();
  for (const [guid, text] of Object.entries({ first: "We sell the boat", second: "Taxes are due" })) {
    addBlock(addDatastore({ guid }), "Weekly.txt", text);
  }
  const read = async (query: string) => (await search(query)).data.map(({ content }) => content);
  // The order is reversed against that of the rows, so a mix-up of the two guids would show in the
  // texts.
  found.push(
    { blockId: "Weekly.txt", datastoreId: "second" },
    { blockId: "Weekly.txt", datastoreId: "first" },
  );
  expect(await read("money")).toEqual(["Taxes are due", "We sell the boat"]);
  // Removes "first", so that one block is now found by word and the other by meaning. Joined by
  // name, they would collapse into one result.
  found.pop();
  expect(await read("boat")).toEqual(["We sell the boat", "Taxes are due"]);
  // The name still fits two blocks, but no datastore has this guid, so neither may be taken in its
  // place.
  found.splice(0, 1, { blockId: "Weekly.txt", datastoreId: "gone" });
  expect(await read("money")).toEqual([]);
});

it("finds a table as a whole by what stands in one of its cells", async () => {
  const { addDatastore, addBlock, found, search } = await openVault();
  const prices = addDatastore();
  let container: number | null = null;
  // Each round puts its block into the one before: the row into the table, the cell into the row.
  for (const blockType of ["table", "table-row", "table-cell"]) {
    const metadata = JSON.stringify({ processed_data: { blockType } });
    container = addBlock(prices, blockType, "Afternoon tea", { metadata, container });
  }
  found.push("table-cell", "table-row", "train");
  expect((await search("noon")).uids.toSorted()).toEqual(["table", "train"]);
  // Cell and row both lead to the table, which is listed once, at the place of the closer one.
  expect((await search("a hot drink")).uids).toEqual(["table", "train"]);
});

it("finds nothing by meaning that can't be read", async () => {
  const { addDatastore, addBlock, found, search } = await openVault();
  const notes = addDatastore();
  const picture = '<en-media type="image/png" hash="4f"/>';
  addBlock(notes, "blank", "<div><br/></div>", { searched_text: "" });
  addBlock(notes, "picture", picture, { searched_text: "" });
  // The same picture as above, but its `property_text` gives it something to be found by. For
  // "untitled" below, `is_entry` makes the difference.
  addBlock(notes, "named picture", picture, { searched_text: "", property_text: "oven.png" });
  addBlock(notes, "untitled", "", { is_entry: 1 });
  found.push("blank", "picture", "named picture", "untitled");
  const { data } = await search("where it is warm", { semanticWeight: 1 });
  expect(data.map(({ sourceUid }) => sourceUid)).toEqual(["named picture", "untitled"]);
});

it("finds by meaning what stands behind instructions that are repeated in each conversation", async () => {
  const { addDatastore, addBlock, embedQuery, found, search } = await openVault();
  const chats = addDatastore();
  const metadata = JSON.stringify({ processed_data: { message_type: "user_editable_context" } });
  // A hundred instructions stand before "oven". With a limit of 3 the service looks at 9 vectors,
  // then 72, then 576, and the last round reaches it.
  for (let index = 0; index < 100; index += 1) {
    addBlock(chats, `instruction ${index}`, "I am a baker", { metadata });
    found.push(`instruction ${index}`);
  }
  found.push("oven");
  // "oven" gets the first rank by meaning, since ranks are given after the instructions are
  // dropped.
  expect((await search("bread", { limit: 3 })).uids).toEqual(["bread", "oven", "dough"]);
  // Looking further must reuse the embedding instead of asking for it again.
  expect(embedQuery).toHaveBeenCalledOnce();
});

it("searches no vault of somebody else, nor embeds anything for that", async () => {
  const { search, embedQuery } = await openVault();
  // This context belongs to another vault, and its refusal has to fail the search rather than
  // become a limitation.
  const context = userContext("vault-7b0c5a52-3d0e-4f4c-9f0a-2f6f8f1f3c11");
  await expect(search("bread", { context })).rejects.toThrow();
  expect(embedQuery).not.toHaveBeenCalled();
});
