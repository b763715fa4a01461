/*
 * Checks the provider and the slot made from it against a test database, and the trimming on its
 * own with plain numbers. Most expectations follow from what `openFacts` stores: two projects and
 * three records, one of which is too uncertain to count. That makes four facts unless a test adds
 * a label, breaks a source or limits the scope.
 */
import { expect, it } from "vitest";
import { applicationDatabase } from "../../../../../database/testing/application-database.ts";
import { startProjects, VAULT } from "../../../../projects/testing/start-projects.ts";
import { DurableMemoryStore } from "../../records/durable-memory-store.ts";
import { buildScopeAuthority } from "../../scope/build-scope-authority.ts";
import { type DerivedContextParts, DerivedContextProvider } from "./derived-context-provider.ts";
import { type DerivedSlotRequest, hydrateDerivedSlot } from "./hydrate-derived-slot.ts";
import { trimDerivedToBudget } from "./trim-derived-to-budget.ts";

/**
 * With empty scope parameters, no project is singled out and no time range applies.
 */
const REQUEST = { vaultId: VAULT, agentId: "agent-1", threadId: "t-1", query: "", scopeParams: {} };
/**
 * Takes the place of any asynchronous method whose backend is down.
 */
const fail = async () => Promise.reject(new Error("Broken"));

/**
 * Returns two ways in: `provide` builds a provider whose parts can be replaced, and `hydrate` runs
 * the whole slot with a request that can be changed field by field.
 */
async function openFacts() {
  const { addProject, service } = await startProjects();
  const records = new DurableMemoryStore((await applicationDatabase("memory")).connection);
  // `structured` is null, so a preference shows up in the context with its confidence alone.
  const remember = (id: string, category: string, confidence = 1) =>
    records.upsert({
      id,
      vaultId: VAULT,
      category,
      content: `About ${id}`,
      structured: null,
      confidence,
      source: {},
      createdAt: "2026-01-01",
      updatedAt: "2026-01-01",
      expiresAt: null,
    });
  // The order counts: "Harbour" is added last, and the first test expects it as the latest
  // project.
  await addProject("Garden");
  await addProject("Harbour");
  await remember("tone", "preference");
  // Below the default minimum of 0.6, so it must not appear in any count.
  await remember("guess", "preference", 0.1);
  await remember("plan", "project");
  const provide = (parts: Partial<DerivedContextParts> = {}) =>
    new DerivedContextProvider({ projectService: service, durableMemoryStore: records, ...parts });
  // The authority is built from the same details as the request, so that changed scope parameters
  // reach both. As the details are spread last, even an `undefined` provider replaces the default
  // one.
  const hydrate = (details: Partial<DerivedSlotRequest> = {}) =>
    hydrateDerivedSlot({
      derivedProvider: provide(),
      vaultId: VAULT,
      derivedBudget: 1000,
      prompt: "",
      agentId: "agent-1",
      threadId: "t-1",
      executionId: "e-1",
      scopeAuthority: buildScopeAuthority(details),
      ...details,
    });
  return { hydrate, provide };
}

it("draws a picture of what the user is occupied with", async () => {
  const { provide } = await openFacts();
  // Room for one project leaves out "Garden", and the resolver answers without a promise, which is
  // allowed too.
  const provider = provide({ options: { topKProjects: 1, vaultLabelResolver: () => "Home" } });
  const found = await provider.aggregate(REQUEST);
  expect(found).toMatchObject({
    context: {
      activeProjects: [{ name: "Harbour", summary: "" }],
      userPreferences: { domainPreferences: { "About tone": { confidence: 1 } } },
      operationalState: { currentTask: "Home" },
    },
    factCounts: { projects: 1, preferences: 2, vaultLabels: 1 },
    backendErrors: [],
  });
  const { id: projectId } = found.context.activeProjects[0]!;
  const owner = { vaultId: VAULT };
  // The project comes first, followed by the preference, the record of project memory and the
  // label, which belong to the vault alone.
  expect(found.owners).toEqual([{ ...owner, projectId }, owner, owner, owner]);
});

it("makes do with what can be read", async () => {
  const { hydrate, provide } = await openFacts();
  const projectService = { listProjects: fail };
  // One preference and one record of project memory are left, and a partial failure still counts
  // as an aggregation.
  expect(await hydrate({ derivedProvider: provide({ projectService }) })).toMatchObject({
    selected: 2,
    reason: "aggregation",
    factCounts: { projects: 0, preferences: 2 },
  });
  // With both services down and no label there isn't a single owner, so the reason is the failure
  // and not a lack of facts.
  const broken = provide({ projectService, durableMemoryStore: { query: fail } });
  expect(await hydrate({ derivedProvider: broken })).toMatchObject({ reason: "backend-error" });
});

it("counts what a run may know, and what there is room for", async () => {
  const { hydrate } = await openFacts();
  expect(await hydrate()).toMatchObject({ selected: 4, omitted: 0, reason: "aggregation" });
  // All four facts are admitted but then trimmed one by one, until nothing is left of the estimate
  // either.
  expect(await hydrate({ derivedBudget: 1 })).toMatchObject({ selected: 0, omitted: 4, tokenEstimate: 0 });
  // Here the facts are turned down before any trimming, and all of them count as omitted.
  expect(await hydrate({ effectiveScopeParams: { datastoreIds: [1] } })).toMatchObject({
    selected: 0,
    omitted: 4,
    reason: "scope-denied",
  });
  expect(await hydrate({ derivedBudget: 0 })).toMatchObject({ reason: "budget-zero" });
  expect(await hydrate({ derivedProvider: undefined })).toBeUndefined();
});

it("takes in what any other provider knows", async () => {
  const { hydrate, provide } = await openFacts();
  const context = await provide().getRelevantContext(REQUEST);
  // A plain object is no instance of `DerivedContextProvider`, so the slot has the context alone
  // to go by: two projects and one preference. The record of project memory isn't in there, hence
  // 3 instead of 4.
  const derivedProvider = { getRelevantContext: async () => context, refresh: async () => {} };
  expect(await hydrate({ derivedProvider })).toMatchObject({ selected: 3, factCounts: { preferences: 1 } });
});

// All facts take 30 + 10 + 20 = 60 tokens, and a project 15. A budget of 50 costs the preference,
// 35 the label as well (60 - 10 - 20 = 30), and 20 also the earlier project, which leaves 15.
it.each([
  [100, ["late", "early", "", ""], 60],
  [50, ["late", "early", ""], 50],
  [35, ["late", "early"], 30],
  [20, ["late"], 15],
])("with room for %i tokens it keeps the most useful facts", (budget, projectIds, tokenEstimate) => {
  // An empty `projectId` counts as none, so the last two owners stand for the preference and the
  // label.
  const owners = ["late", "early", "", ""].map((projectId) => ({ projectId }));
  const tokens = { projects: 30, preferences: 10, vaultLabels: 20 };
  const counts = { projects: 2, preferences: 1, vaultLabels: 1 };
  const kept = trimDerivedToBudget(tokens, counts, owners, budget);
  expect(kept.owners.map(({ projectId }) => projectId)).toEqual(projectIds);
  expect(kept.tokenEstimate).toBe(tokenEstimate);
});
