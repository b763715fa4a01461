/*
 * Exercises the scope authority with a real ThreadManager over a test database, so a lock stored
 * by one run is what the next one reads. Project lookups are fixed functions, which lets a test
 * choose the situation by the agent's id alone. The last test turns to the context factory and
 * feeds it a prepared context with two vaults to see what is taken away.
 */
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../database/testing/application-database.ts";
import { agentContext } from "../../../database/testing/test-contexts.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import { ThreadManager } from "../../agent/memory/threads/thread-manager.ts";
import { ExternalAgentScopeAuthority, type ExternalScopeRequest } from "./external-agent-scope-authority.ts";
import { ExternalRunContextFactory } from "./external-run-context-factory.ts";

/**
 * Opens a thread in vault-1 for the given agent. The resolve it returns always uses that thread
 * unless the details override it, so repeated calls act as successive runs of one conversation.
 */
async function openThread(agentId = "archivist") {
  const { connection } = await applicationDatabase("memory");
  const threads = new ThreadManager(connection);
  const { id: threadId } = await threads.create({ agentId, vaultId: "vault-1" });
  const authority = new ExternalAgentScopeAuthority({
    getThreadMetadata: async (id) => (await threads.get(id))?.metadata,
    updateThreadMetadata: (id, patch) => threads.updateMetadata(id, patch),
    // Listed as 2 before 1 on purpose: the project test expects ["1", "2"], so the order must be
    // settled by the code under test.
    resolveProjectCoverage: async () => ({
      datastoreIds: ["2", "1"],
      openDatastoreIds: ["2", "1"],
      sourceRules: [],
      searchRuleIds: [],
    }),
    requireThreadAgentBinding: async () => ({ creatorAgentId: agentId }),
    // Knows a single project agent. "archivist" therefore has no project, while
    // "project:vault-2:7" looks like a project agent but finds none.
    resolveAgentProjectId: async (id) => (id === "project:vault-1:7" ? "7" : null),
  });
  const resolve = (requestedScopeParams?: object, details: Partial<ExternalScopeRequest> = {}) =>
    authority.resolve({ vaultId: "vault-1", threadId, requestedScopeParams, ...details });
  return { authority, resolve, threadId, threads };
}

it("locks a conversation to what its first run names, and lets no later run read more", async () => {
  const { resolve, authority, threadId } = await openThread();
  // Both fields name datastores 1 and 2, in different order, types and number of repeats, and so
  // count as agreeing.
  const first = await resolve({ datastoreIds: ["2", 1] }, { legacyDatastoreIds: ["1", "2", "1"] });
  expect(first).toMatchObject({ datastoreIds: ["1", "2"], datastoreScope: { lockSource: "request" } });
  expect(await authority.loadThreadLock(threadId)).toMatchObject({ datastoreIds: ["1", "2"] });
  await expect(resolve({ datastoreIds: ["3"] })).rejects.toThrow("Scope widening not allowed");

  const { scopeLockHash } = first;
  expect(scopeLockHash).toMatch(/^[0-9a-f]{64}$/);
  // Asking for nothing in particular falls back to the lock, so the hash of the first run still
  // fits.
  expect(await resolve({}, { providedScopeLockHash: scopeLockHash })).toMatchObject({ scopeLockHash });
  // Datastore 1 alone is within the lock and would be allowed as a narrower scope. It is the hash,
  // taken over datastores 1 and 2, that no longer fits.
  await expect(resolve({ datastoreIds: ["1"] }, { providedScopeLockHash: scopeLockHash })).rejects.toThrow(
    "External agent scope-lock hash does not match effective scope",
  );
});

it("keeps a conversation of a project to the project, whatever is asked for", async () => {
  const { resolve } = await openThread("project:vault-1:7");
  const ofProject = { scopeParams: { projectId: "7" }, datastoreIds: ["1", "2"] };
  const first = await resolve();
  expect(first).toMatchObject(ofProject);
  const { scopeLockHash } = first;
  // The requested project 8 gives way to the agent's project 7, so even the hash of the first run
  // remains valid.
  expect(await resolve({ projectId: 8 }, { providedScopeLockHash: scopeLockHash })).toMatchObject(ofProject);
  // The thread is still created in vault-1, so this agent belongs to a project of a different
  // vault.
  const { resolve: resolveOther } = await openThread("project:vault-2:7");
  await expect(resolveOther()).rejects.toThrow("Project agent project:vault-2:7 is not valid for vault");
});

it("judges runs that begin at once one after the other", async () => {
  const { resolve, authority, threadId } = await openThread();
  // Neither run awaits the other, and they ask for different datastores. Whichever locks first
  // wins, which is why the statuses are sorted before comparing.
  const runs = await Promise.allSettled([resolve({ datastoreIds: ["1"] }), resolve({ datastoreIds: ["2"] })]);
  expect(runs.map(({ status }) => status).sort()).toEqual(["fulfilled", "rejected"]);
  const [winner] = runs.flatMap((run) => (run.status === "fulfilled" ? [run.value] : []));
  // The stored lock must be the winner's, not a mixture or the loser's.
  expect((await authority.loadThreadLock(threadId))?.datastoreIds).toEqual(winner?.datastoreIds);
});

// In the first row "1,2" differs from "1". In the second the message leaves out searchIds because
// its list is empty, and puts tagIds first although the request begins with timeRange.
it.each<[string, object, Partial<ExternalScopeRequest>]>([
  [
    "Conflicting external agent datastore scope fields",
    { datastoreIds: ["1", "2"] },
    { legacyDatastoreIds: [1] },
  ],
  [
    "External agent scope dimensions are not enforceable yet: tagIds, timeRange",
    { timeRange: { start: 1 }, tagIds: ["5"], searchIds: [] },
    {},
  ],
])("%s", async (message, scope, details) => {
  const { resolve } = await openThread();
  await expect(resolve(scope, details)).rejects.toThrow(message);
});

it("refuses a conversation whose lock it can't keep, or can't read", async () => {
  const { resolve, threads, threadId } = await openThread();
  // "0" and a blank are dropped in normalizing, so these ids don't conflict with datastore 1.
  await resolve({ datastoreIds: ["1"] }, { legacyDatastoreIds: ["0", " "] });
  const { scopeLock } = (await threads.get(threadId))!.metadata;
  // Written through the thread manager directly, because the authority would refuse to create a
  // lock with a time range.
  await threads.updateMetadata(threadId, {
    scopeLock: { ...(scopeLock as object), timeRange: { start: 1 } },
  });
  await expect(resolve()).rejects.toThrow(
    "External agent persisted scope lock dimensions are not enforceable yet: timeRange",
  );
  // Now the lock itself is malformed, a number standing where a list belongs, so reading fails
  // before any dimension is checked.
  await threads.updateMetadata(threadId, { scopeLock: { datastoreIds: 1 } });
  await expect(resolve()).rejects.toThrow(`Invalid external agent thread scope lock for ${threadId}`);
});

// The pairs differ only in the project of the effective scope, which is all that decides the
// acting agent.
it.each<[string, ScopeParams, string]>([
  ["the agent of its project", { projectId: "7" }, "project:vault-1:7"],
  ["the assistant", {}, "system-default"],
])("has a program act as %s, in its vault alone", async (_, effectiveScopeParams, agentId) => {
  const asked: unknown[][] = [];
  const contexts = new ExternalRunContextFactory({
    getAgentContext: async (...identity) => {
      asked.push(identity);
      // Allows two vaults, so that there is something for the confinement to remove.
      return agentContext("trusted", "vault-1", "vault-2");
    },
  });
  const request = {
    userId: "ada",
    vaultId: "vault-1",
    threadId: "thread",
    scopeLockHash: "hash",
    effectiveScopeParams,
  };
  const { executionContext, scope } = await contexts.create("run", request);
  // The name may be anything, but id, trust level, user and vault must reach the service in this
  // order. The last value is undefined because the request has no datastore scope.
  expect(asked[0]).toEqual([agentId, expect.any(String), "trusted", "ada", "vault-1", undefined]);
  expect(scope).toMatchObject({ userId: "ada", scopeParams: effectiveScopeParams });
  const { environment, capabilities, runtime } = executionContext;
  expect(environment).toMatchObject({ vaults: [{ id: "vault-1" }], activeVaultId: "vault-1" });
  expect(environment.env).toMatchObject({
    KESTRUNE_SESSION_KIND: "external_agent",
    KESTRUNE_EXTERNAL_AGENT_RUN_ID: "run",
  });
  expect(capabilities).toMatchObject({
    data: { allowedVaults: ["vault-1"] },
    llm: { providers: [] },
    commands: { allowedCommands: [] },
  });
  expect(capabilities.filesystem.permissions.readable).not.toContain("vault://vault-2");
  expect(runtime.activeProcesses).toEqual(["external-agent:run"]);
  // The prepared context allows only vault-1 and vault-2, so vault-3 is refused although all
  // required ids are present.
  await expect(contexts.create("run", { ...request, vaultId: "vault-3" })).rejects.toThrow(
    "External agent execution context could not resolve vault scope",
  );
});
