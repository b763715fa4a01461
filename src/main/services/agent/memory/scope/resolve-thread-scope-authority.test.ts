/*
 * Checks what a run may read when its request, the conversation's lock and the project's coverage
 * meet. Threads and locks live in an in-memory database, while coverage comes from a plain record
 * that a test can change between calls. Each ask loads the stored lock first, so the calls of a
 * test build on one another and their order matters.
 */
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../../database/testing/application-database.ts";
import { ThreadManager } from "../threads/thread-manager.ts";
import { computeScopeLockHash } from "./compute-scope-lock-hash.ts";
import { lockThreadScope } from "./lock-thread-scope.ts";
import type { ProjectCoverage } from "./resolve-project-coverage.ts";
import { resolveThreadScopeAuthority } from "./resolve-thread-scope-authority.ts";
import type { ScopeParams } from "./scope-params.ts";
import { readScopeLock } from "./thread-scope-lock.ts";

/**
 * Everything counts as open and no source rule exists, so a lock cannot grow here. The one saved
 * search is there to show when a limit drops it.
 */
const toCoverage = (datastoreIds: readonly string[]): ProjectCoverage => ({
  datastoreIds,
  openDatastoreIds: datastoreIds,
  sourceRules: [],
  searchRuleIds: ["9"],
});

/** A conversation in a vault whose projects cover what the test says. */
async function openThread(projects: Record<string, string[]> = {}) {
  const { connection } = await applicationDatabase("memory");
  const threads = new ThreadManager(connection);
  const { id: threadId } = await threads.create({ agentId: "archivist", vaultId: "vault-1" });
  const readLock = async () => readScopeLock((await threads.get(threadId))!.metadata);
  const lock = (...scope: [ScopeParams, ProjectCoverage?]) => lockThreadScope(threads, threadId, ...scope);
  // With keepsLock off, a narrower lock is handed back but not stored, and an empty result is
  // returned instead of thrown. The next ask then starts from the same lock as this one.
  const ask = async (params: ScopeParams, keepsLock = true) =>
    resolveThreadScopeAuthority(
      {
        vaultId: "vault-1",
        threadId,
        existingLock: await readLock(),
        requestedScopeParams: params,
        originalRequestedScopeParams: params,
      },
      {
        resolveProjectCoverage: async (_vaultId, projectId) => toCoverage(projects[projectId] ?? []),
        persistLock: async (_threadId, next, ...scope) => (keepsLock ? lock(...scope) : next),
      },
      {
        createLockIfMissing: keepsLock,
        throwOnEmptyProjectDatastores: keepsLock,
        receiptRequestedScope: "requested",
      },
    );
  return { ask, lock, readLock, threadId, threads };
}

it("keeps a project's conversation to what the project covers now and covered when it began", async () => {
  const projects = { 7: ["3", "1", "2"] };
  const { ask, readLock } = await openThread(projects);
  expect(await ask({ projectId: 7 })).toMatchObject({
    datastoreIds: ["1", "2", "3"],
    datastoreScope: { source: "project", projectId: "7", lockSource: "project-live" },
    scopeAuthority: { decision: { status: "narrowed", narrowedDimensions: ["datastore"] } },
  });
  // The helper holds this same record, so the next ask sees the change. The lock has 1, 2, 3 and
  // the project now 2, 3, 4, which leaves 2 and 3: 1 is no longer covered, and 4 was not covered
  // when the conversation began.
  projects[7] = ["2", "3", "4"];
  expect(await ask({})).toMatchObject({
    scopeParams: { projectId: "7", datastoreIds: ["2", "3"] },
    datastoreScope: { lockSource: "thread-lock-and-project-live" },
  });
  expect(await readLock()).toMatchObject({ projectId: "7", datastoreIds: ["2", "3"] });
  // Project 8 covers nothing either, but the mismatch is found before any coverage is resolved.
  await expect(ask({ projectId: 8 })).rejects.toThrow(
    "Project scope lock mismatch: thread locked to project 7, agent bound to project 8",
  );
});

it("lets a run read nothing where nothing is left for the conversation", async () => {
  const { ask, lock } = await openThread({ 7: ["4"] });
  // The lock allows 1 and the project covers 4, so they share nothing. The same request gives an
  // empty list when it keeps no lock and an error when it does.
  await lock({ projectId: 7, datastoreIds: ["1"] });
  const run = await ask({}, false);
  expect(run.datastoreScope).toMatchObject({ datastoreIds: [] });
  expect(run.scopeParams).toMatchObject({ datastoreIds: [] });
  await expect(ask({})).rejects.toThrow("no datastores inside the requested thread authority");
  const other = await openThread();
  await expect(other.ask({ projectId: 7 })).rejects.toThrow("no datastores resolved");
  // The id 0 stays in the lock as a limit but is dropped when the ids are normalized. The result
  // is an empty scope, which differs from having no datastoreScope at all.
  await other.lock({ datastoreIds: [0] });
  expect(await other.ask({})).toMatchObject({ datastoreScope: { datastoreIds: [] } });
});

it.each<[string, ScopeParams]>([
  ["some of its sources", { datastoreIds: ["1"] }],
  ["one kind of sources", { datasourceIds: ["5"] }],
  ["some tags", { tagIds: ["5"] }],
  ["a time", { timeRange: { start: 5 } }],
])("reads nothing that a project's searches find once it is about %s", async (_case, limits) => {
  const { ask } = await openThread({ 7: ["1", "2"] });
  const findSearches = async (params: ScopeParams, keepsLock: boolean) =>
    (await ask({ projectId: 7, ...params }, keepsLock)).datastoreScope?.searchRuleIds;
  expect(await findSearches({}, true)).toEqual(["9"]);
  expect(await findSearches(limits, false)).toEqual([]);
  // The limit before this was not stored, so the search is back. The next one is stored, and after
  // it even a request without limits no longer finds the search.
  expect(await findSearches({}, false)).toEqual(["9"]);
  expect(await findSearches(limits, true)).toEqual([]);
  expect(await findSearches({}, true)).toEqual([]);
});

it("locks a conversation without a project once a request names datastores", async () => {
  const { ask, readLock, threadId } = await openThread();
  // Tags alone create no lock; the conversation stays free until datastores are named.
  const free = await ask({ tagIds: ["5"] });
  expect(free).toMatchObject({ lockedScope: null, scopeAuthority: { decision: { status: "selected" } } });
  expect(await readLock()).toBeNull();

  const first = await ask({ datastoreIds: [2, 1] });
  expect(first).toMatchObject({ datastoreIds: ["1", "2"], datastoreScope: { lockSource: "request" } });
  const second = await ask({});
  expect(second).toMatchObject({ datastoreIds: ["1", "2"], datastoreScope: { lockSource: "thread-lock" } });
  // Both runs read the same two datastores, but their authorities were built from different
  // requests and locks, and the hash has to tell them apart.
  expect(computeScopeLockHash(second.scopeAuthority)).not.toBe(computeScopeLockHash(first.scopeAuthority));
  // One id outside the lock rejects the whole request, although 2 is inside it.
  await expect(ask({ datastoreIds: ["2", "3"] })).rejects.toThrow(
    `Scope widening not allowed on thread ${threadId}: Scope widening rejected on: datastoreIds`,
  );
});

it("loses no narrowing when two requests come at once", async () => {
  const { ask, lock, readLock, threads } = await openThread();
  await lock({ datastoreIds: ["1", "2", "3"] });
  // Both requests may load the lock with three ids before either is stored. The tag request names
  // no datastores and still ends with 1 alone, so its result must build on the other's narrowing,
  // not on the lock it loaded.
  const [, tagged] = await Promise.all([ask({ datastoreIds: ["1"] }), ask({ tagIds: ["5"] })]);
  expect(tagged.datastoreIds).toEqual(["1"]);
  expect(await readLock()).toMatchObject({ datastoreIds: ["1"], tagIds: ["5"] });
  await expect(lockThreadScope(threads, "unknown", {})).rejects.toThrow("Thread unknown not found");
});
