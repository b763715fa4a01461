/*
 * Takes project conversations through thread lock, project coverage and lexical search together,
 * to see which texts the search gives back. The setup puts a project subsystem and the vault
 * actions in place, and its read resolves a conversation's scope, sets it on an agent context and
 * searches for one fixed word. Reading is not passive: it locks a conversation that has no lock
 * yet, so what a test reads before it changes rules or datastores affects what later reads give.
 */
import { expect, it, onTestFinished } from "vitest";
import { ProjectIpcChannel } from "../../../../../../shared/channels/projects.ts";
import { DIContainer } from "../../../../core/container/di-container.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { agentContext, userContext } from "../../../../database/testing/test-contexts.ts";
import { startProjects, VAULT } from "../../../projects/testing/start-projects.ts";
import { createVaultActions } from "../../../vault-query/create-vault-actions.ts";
import { VaultQueryThreads } from "../../../vault-query/vault-query-threads.ts";
import { openMemoryDatabase } from "../open-memory-database.ts";
import { ThreadManager } from "../threads/thread-manager.ts";
import type { WiderScope } from "./follow-project.ts";
import { lockThreadScope } from "./lock-thread-scope.ts";
import { resolveProjectCoverage } from "./resolve-project-coverage.ts";
import { resolveThreadScopeAuthority } from "./resolve-thread-scope-authority.ts";
import { readScopeLock } from "./thread-scope-lock.ts";
import { widenProjectThreads } from "./widen-project-threads.ts";

async function startConversations() {
  const projects = await startProjects();
  const container = DIContainer.getInstance();
  // resolveProjectCoverage gets no subsystem passed in but looks it up by this token, so the
  // binding has to be in place before the first read.
  container.rebind(ServiceTokens.ProjectSubsystem, projects.subsystem, { type: "singleton" });
  const dbInfra = container.resolve(ServiceTokens.DatabaseInfra);
  const queryThreads = new VaultQueryThreads(dbInfra);
  onTestFinished(() => queryThreads.shutdown());
  const contextService = { getActiveUserContext: async () => userContext(VAULT) };
  for (const action of createVaultActions({ dbInfra, contextService, threads: queryThreads })) {
    projects.actions.register(action);
  }
  const threads = new ThreadManager(await openMemoryDatabase(dbInfra, projects.eventBus));

  /** The texts that the assistant of a project gets to see in a conversation. */
  const read = async (threadId: string, projectId: number) => {
    const thread = await threads.get(threadId);
    const { datastoreScope } = await resolveThreadScopeAuthority(
      {
        vaultId: VAULT,
        threadId,
        existingLock: readScopeLock(thread!.metadata),
        resolvedProjectId: String(projectId),
      },
      {
        resolveProjectCoverage,
        // The lock handed over is ignored: lockThreadScope gets the scope that was asked for,
        // together with the same thread manager that the tests use.
        persistLock: (id, _lock, ...scope) => lockThreadScope(threads, id, ...scope),
      },
      { createLockIfMissing: true, throwOnEmptyProjectDatastores: true, receiptRequestedScope: "requested" },
    );
    const agent = agentContext("trusted", VAULT);
    agent.updatePath("capabilities", "data", "datastoreScope", datastoreScope);
    // The request names no datastores, so a matching text that is missing from the hits was kept
    // out by the scope on the agent context.
    const request = { vaultId: VAULT, query: "harbour" };
    const found = await projects.actions.invoke("vault.search.lexical", request, agent, {
      surface: "in-app",
    });
    // A failed search must not pass for one without hits, since the tests also expect empty lists.
    if (!found.success) throw new Error(found.error.message);
    return (found.data as { hits: { snippet: string }[] }).hits.map(({ snippet }) => snippet).sort();
  };
  return { ...projects, read, conversations: threads };
}

it("a project's assistant reads what its rules cover, also what comes later, unless it was kept to less", async () => {
  const { addDatastore, addProject, conversations, read, service, vault } = await startConversations();
  const letters = addDatastore("Letters", ["The old harbour"]);
  // It has the searched word too, so its absence from the results shows the scope at work.
  addDatastore("Diary", ["My secret harbour"]);
  const datasource = vault.get<{ datasource: number }>(
    "SELECT datasource FROM datastore WHERE _id = ?",
    letters,
  )!.datasource;
  const projectId = await addProject("Harbours");
  const rule = {
    projectId,
    ruleType: "datasource",
    action: "include",
    targetId: String(datasource),
  } as const;
  expect(await service.addScopeRule(VAULT, rule)).toMatchObject({ success: true });

  const begin = () => conversations.create({ agentId: `project:${VAULT}:${projectId}`, vaultId: VAULT });
  const first = await begin();
  const earlier = await begin();
  // These reads create both locks; the update below needs one whose rule ids it can empty.
  expect([await read(first.id, projectId), await read(earlier.id, projectId)]).toEqual([
    ["The old harbour"],
    ["The old harbour"],
  ]);
  // Nobody can tell whether it was narrowed on purpose.
  await conversations.updateMetadata(earlier.id, ({ scopeLock }) => ({
    scopeLock: { ...readScopeLock({ scopeLock })!, ruleIds: [] },
  }));

  // Same source as the letters, so the include rule takes it in. The first conversation's lock
  // still names that rule and grows from one text to two; the other has an empty rule list and
  // stays at one.
  addDatastore("More letters", ["The new harbour"], datasource);
  expect(await read(first.id, projectId)).toEqual(["The new harbour", "The old harbour"]);
  expect(await read(earlier.id, projectId)).toEqual(["The old harbour"]);
});

it("what the person lets it see reaches a conversation, as does what comes under the rule later", async () => {
  const { addDatastore, addProject, agents, ask, conversations, read, vault } = await startConversations();
  // Object.assign changes the agents object in place, so code that already holds it reaches this
  // test's conversations when the scope changes.
  Object.assign(agents, {
    widenProjectThreads: (...change: [string, number, WiderScope]) =>
      widenProjectThreads(conversations, ...change),
  });
  const letters = addDatastore("Letters", ["The old harbour"]);
  addDatastore("Diary", ["My secret harbour"]);
  const { datasource } = vault.get<{ datasource: number }>(
    "SELECT datasource FROM datastore WHERE _id = ?",
    letters,
  )!;
  const projectId = await addProject("Harbours");
  const agentId = `project:${VAULT}:${projectId}`;
  const { id: named } = await conversations.create({ agentId, vaultId: VAULT });
  const { id: archived } = await conversations.create({ agentId, vaultId: VAULT });
  // Both get their lock while the project covers no text about harbours. An empty coverage would
  // throw here, so the project's own datastore is what they are locked to.
  expect([await read(named, projectId), await read(archived, projectId)]).toEqual([[], []]);
  await conversations.archive(archived);
  const cover = (ruleType: string, targetId: string, details = {}) =>
    ask(ProjectIpcChannel.CHANGE_SCOPE, {
      projectId,
      added: [{ ruleType, targetId, action: "include", ...details }],
      removedRuleIds: [],
      confirmationToken: "agreed",
    });
  expect(await cover("datasource", String(datasource))).toEqual({ success: true });
  // Archiving came before the rule, and the widening passes the archived conversation by: its lock
  // from the first read still holds.
  expect([await read(named, projectId), await read(archived, projectId)]).toEqual([["The old harbour"], []]);

  const later = addDatastore("More letters", ["The new harbour"], datasource);
  expect(await read(named, projectId)).toEqual(["The new harbour", "The old harbour"]);
  // What is closed for a while is read again afterwards.
  const close = (access: string) =>
    vault.run("UPDATE datastore SET ai_access = ? WHERE _id = ?", access, later);
  // The closed datastore leaves openDatastoreIds but stays among datastoreIds, from which
  // resolveProject forms the lock, so the read in between does not lock it out.
  close("denied");
  expect(await read(named, projectId)).toEqual(["The old harbour"]);
  close("allowed");
  expect(await read(named, projectId)).toEqual(["The new harbour", "The old harbour"]);
});
