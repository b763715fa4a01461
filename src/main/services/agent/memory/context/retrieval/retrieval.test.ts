/*
 * Tests retrieval and the slot built on it against a real temporary vault with its own database
 * and query threads. Each test opens a new vault, adds datastores and blocks of chosen ages, and
 * then asks through small helpers. Many checks run once with a word and once with an empty query,
 * so that the keyword search and the newest blocks have to obey the same limits. The last test
 * replaces the retrieval with a plain object, to show what happens without owners or with a
 * failing search.
 */
import { expect, it, onTestFinished } from "vitest";
import type { DatastoreScope } from "../../../../../database/context/datastore-scope.ts";
import { InMemoryContextPersistence } from "../../../../../database/context/in-memory-context-persistence.ts";
import { createAgentExecutionContext } from "../../../../../database/context/permission-templates.ts";
import { DatabaseAPI } from "../../../../../database/database-api.ts";
import { tempInfrastructure } from "../../../../../database/testing/temp-infrastructure.ts";
import { appContext, userContext } from "../../../../../database/testing/test-contexts.ts";
import { initializeVaultDatabase } from "../../../../../database/vault/initialize-vault-database.ts";
import { addRow } from "../../../../../database/vault/testing/temp-vault.ts";
import { VaultQueryThreads } from "../../../../vault-query/vault-query-threads.ts";
import { buildScopeAuthority } from "../../scope/build-scope-authority.ts";
import type { ScopeParams } from "../../scope/scope-params.ts";
import { hydrateRetrievalSlot, type RetrievalSlotRequest } from "./hydrate-retrieval-slot.ts";
import { ProductionMemoryRetrieval } from "./production-memory-retrieval.ts";

const VAULT = "vault-1a";
/**
 * Read once, so that block ages and the ranges in the tests are measured from the same moment.
 */
const NOW = Date.now();
const DAY_MS = 86_400_000;

async function openVault() {
  const dbInfra = tempInfrastructure({}, VAULT);
  const api = new DatabaseAPI(appContext(), dbInfra);
  // The tables have to exist before the helpers below can add rows.
  await initializeVaultDatabase(api, VAULT);
  const vault = api.vault(VAULT);
  const threads = new VaultQueryThreads(dbInfra);
  // Registered as soon as the threads exist, so they are shut down even if the test fails.
  onTestFinished(() => threads.shutdown());
  const contextService = { getActiveUserContext: async () => userContext(VAULT) };
  const memoryRetrieval = new ProductionMemoryRetrieval({ dbInfra, threads, contextService });
  const datasource = addRow(vault, "datasource", {});
  return {
    memoryRetrieval,
    addDatastore: (values: object = {}) => addRow(vault, "datastore", { datasource, ...values }),
    addBlock: (content: string, datastore: number, ageDays = 1) => {
      // Only the creation lies in the past; the last change is always now. A test can thus tell
      // which of the two times a filter goes by.
      const ctime = NOW - ageDays * DAY_MS;
      return addRow(vault, "block", {
        content,
        datastore,
        ctime,
        mtime: NOW,
        container: null,
        root_id: null,
      });
    },
    find: async (query: string, scopeParams?: ScopeParams) => {
      const found = await memoryRetrieval.retrieveWithOwners(query, { vaultId: VAULT }, { scopeParams });
      // The reason comes first and the contents are sorted after it, so expectations don't depend
      // on ranking. A length of 3 therefore means two blocks.
      return [found.reason, ...found.results.map(({ content }) => content).sort()];
    },
    // The details are spread last and can replace any of the defaults, even with undefined. They
    // also go to the scope authority, which is built from the same values.
    hydrate: (prompt: string, details: Partial<RetrievalSlotRequest> = {}) =>
      hydrateRetrievalSlot({
        memoryRetrieval,
        vaultId: VAULT,
        retrievalBudget: 1000,
        prompt,
        executionId: "e-1",
        scopeAuthority: buildScopeAuthority(details),
        ...details,
      }),
  };
}

it("finds blocks by the words of a question, and the newest ones without words", async () => {
  const { addBlock, addDatastore, find, memoryRetrieval } = await openVault();
  const notes = addDatastore();
  // Its block contains the searched word and is only a day old, so nothing but the denied access
  // can keep it out of the results below.
  const secret = addDatastore({ ai_access: "denied" });
  const mails = addDatastore();
  addBlock("The old harbour", notes, 40);
  addBlock("The new harbour", notes, 2);
  addBlock("A harbour in a mail", mails, 3);
  addBlock("My secret harbour", secret);

  expect(await find(" harbour ")).toEqual([
    "keyword-rank",
    "A harbour in a mail",
    "The new harbour",
    "The old harbour",
  ]);
  // The reason and two blocks. The block made 40 days ago drops out although it was changed just
  // now, so the range goes by creation.
  expect(await find("harbour", { timeRange: { start: NOW - 10 * DAY_MS } })).toHaveLength(3);
  expect(await find("lighthouse")).toEqual(["no-hits"]);
  // Without words the default window of 30 days applies, which the block of 40 days misses.
  expect(await find(" ")).toEqual(["recency-fallback", "A harbour in a mail", "The new harbour"]);
  const recent = await memoryRetrieval.getRecent({ vaultId: VAULT });
  // Checked unsorted, since here the order matters: the block of 2 days comes before that of 3
  // days, with scores counting down from 2.
  expect(recent.map(({ content, score }) => [content, score])).toEqual([
    ["The new harbour", 2],
    ["A harbour in a mail", 1],
  ]);
  for (const query of ["harbour", ""]) {
    expect(await find(query, { datastoreIds: [mails] })).toEqual([expect.any(String), "A harbour in a mail"]);
    // A datastore that may not be read looks as if it were empty, while an empty list of
    // datastores is reported as a refusal.
    expect(await find(query, { datastoreIds: [secret] })).toEqual(["no-hits"]);
    expect(await find(query, { datastoreIds: [] })).toEqual(["scope-denied"]);
    expect(await find(query, { projectId: 9 })).toEqual(["no-hits"]);
  }
  // An unknown vault gives an empty list and no rejection.
  expect(await memoryRetrieval.retrieve("harbour", { vaultId: "vault-9z" })).toEqual([]);
});

it("finds nothing beyond the scope of whoever asks", async () => {
  const { addBlock, addDatastore, find, memoryRetrieval } = await openVault();
  const notes = addDatastore();
  const mails = addDatastore();
  addBlock("A harbour in a note", notes, 2);
  addBlock("A harbour in a mail", mails, 5);
  // Limits the agent to the mails, although its owner's vault also holds the notes.
  const datastoreScope: DatastoreScope = {
    source: "request",
    vaultId: VAULT,
    datastoreIds: [String(mails)],
    lockSource: "request",
  };
  const executionContext = createAgentExecutionContext(
    new InMemoryContextPersistence(),
    { publish: () => {} },
    {
      agentId: "agent-1",
      agentName: "Archivist",
      trustLevel: "trusted",
      ownerId: "user-1",
      ownerVaults: userContext(VAULT).environment.vaults,
      datastoreScope,
    },
  );
  for (const query of ["harbour", ""]) {
    const ask = async (scopeParams?: ScopeParams) => {
      const options = { executionContext, scopeParams };
      const { results } = await memoryRetrieval.retrieveWithOwners(query, { vaultId: VAULT }, options);
      return results.map(({ content }) => content);
    };
    // No scope in the parameters, so the limit can come only from the execution context.
    expect(await ask()).toEqual(["A harbour in a mail"]);
    // Asking for the notes doesn't widen the agent's scope: what is asked for and what is allowed
    // have nothing in common, so nothing is left.
    expect(await ask({ datastoreIds: [notes] })).toEqual([]);
    const timeRange = { start: NOW - 3 * DAY_MS, end: NOW - DAY_MS };
    // Uses the helper without the agent's context, so the notes can be read again. The range runs
    // from 3 days ago to 1 day ago: the note of 2 days lies in it, the mail of 5 days before it.
    expect(await find(query, { timeRange })).toEqual([expect.any(String), "A harbour in a note"]);
  }
});

it("counts what a run may read of what was found", async () => {
  const { addBlock, addDatastore, hydrate } = await openVault();
  const notes = addDatastore();
  addBlock("The harbour", notes);
  const owners = [{ vaultId: VAULT, datastoreId: String(notes) }];
  expect(await hydrate("harbour")).toMatchObject({ selected: 1, omitted: 0, owners, reason: "keyword-rank" });
  expect((await hydrate("harbour"))?.tokenEstimate).toBeGreaterThan(5);
  // The search itself takes only datastores, project and time from the scope, so the block is
  // still found. It is refused afterwards, when its owner is checked, and therefore counts as
  // omitted.
  const effectiveScopeParams = { tagIds: [5] };
  expect(await hydrate("harbour", { effectiveScopeParams })).toMatchObject({
    selected: 0,
    omitted: 1,
    tokenEstimate: 0,
    reason: "scope-denied",
  });
  // The range ended 5 days ago and the block is a day old. It is dropped during the search, before
  // admission, so the reason is no-hits and not scope-denied.
  const timeRange = { end: NOW - 5 * DAY_MS };
  expect(await hydrate("harbour", { effectiveScopeParams: { timeRange } })).toMatchObject({
    reason: "no-hits",
  });
  expect(await hydrate("harbour", { retrievalBudget: 0 })).toMatchObject({ reason: "budget-zero" });
  // Without a vault there is no selection at all, not even an empty one with a reason.
  expect(await hydrate("harbour", { vaultId: undefined })).toBeUndefined();
});

it("admits nothing of which nobody knows where it comes from", async () => {
  const { hydrate } = await openVault();
  const results = [{ source: "retrieval", content: "Found", score: 1, metadata: {} }] as const;
  const find = async () => results;
  // A plain object is no instance of the production class, so its result arrives without an owner
  // and is refused, even though the scope has no limits.
  const memoryRetrieval = { semanticSearch: find, keywordSearch: find, getRecent: find, retrieve: find };
  expect(await hydrate("a", { memoryRetrieval })).toMatchObject({ omitted: 1, reason: "scope-denied" });
  const fail = async () => Promise.reject(new Error("Broken"));
  // The rejection is caught within the slot and comes back as a reason, so the call still
  // resolves.
  expect(await hydrate("a", { memoryRetrieval: { ...memoryRetrieval, retrieve: fail } })).toMatchObject({
    reason: "backend-error",
  });
});
