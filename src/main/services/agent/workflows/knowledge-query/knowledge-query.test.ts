import { afterAll, beforeAll, beforeEach, expect, it } from "vitest";
import type { PlainRecord } from "../../../../../../shared/values.ts";
import { startVaultActions, VAULT } from "../../../block-navigation/testing/start-vault-actions.ts";
import { DEFAULT_RUN_BUDGET } from "../../budgets/budget-config.ts";
import { createTestProviders } from "../../testing/create-test-providers.ts";
import { ModelServices } from "../../testing/model-services.ts";
import type { PipelineEvent } from "../create-sequential-pipeline.ts";
import { createKnowledgeQueryWorkflow } from "./create-knowledge-query-workflow.ts";
import { FEW_SHOT_SQL_EXAMPLES } from "./few-shot-sql-examples.ts";
import type { ProjectScopeSource } from "./resolve-project-scope-step.ts";

let services: ModelServices;
beforeAll(async () => {
  services = await ModelServices.start();
});
afterAll(() => services.close());
beforeEach(() => void services.requests.splice(0));

const HARBOURS = FEW_SHOT_SQL_EXAMPLES[0].sql
  .replace("machine learning", "harbour")
  .replace("LIMIT 10", "LIMIT 2");

const GEMINI = { provider: "google", modelId: "gemini-2.5-flash" };

/** A vault with three messages on harbours, and a note in a diary. The model writes these queries, one after the other. */
async function openWorkflow(queries: readonly string[] = [HARBOURS], projects?: Partial<ProjectScopeSource>) {
  const { addBlock, addDatastore, notes, parts } = await startVaultActions(() => []);
  const diary = addDatastore({ name: "Diary" });
  const container = addBlock("Sailing");
  const metadata = JSON.stringify({
    shape: ["chat", "turn", "message", "group"],
    entity: { type: "Message", properties: { sender_name: "Ann" } },
  });
  for (const day of [1, 2, 3]) {
    addBlock(`Harbour ${day}\nIt was <calm>.`, { container, metadata, ctime: Date.UTC(2024, 0, day) });
  }
  const entry = addBlock("My own harbour", { datastore: diary, ctime: Date.UTC(2024, 0, 4) });
  const written = queries.values();
  services.reply = ({ sent }) =>
    sent.includes("RELEVANT BLOCKS")
      ? { text: "It was calm [S1]." }
      : { text: `\`\`\`json\n${JSON.stringify({ sql: written.next().value, confidence: 0.9 })}\n\`\`\`` };
  const settled: unknown[] = [];
  const workflow = createKnowledgeQueryWorkflow({
    vaults: parts.dbInfra,
    findProjects: () => projects as ProjectScopeSource | undefined,
    providers: createTestProviders(services),
    expenses: {
      getRunBudget: () => DEFAULT_RUN_BUDGET,
      begin: () => ({ settle: async (usage) => settled.push(usage) }),
    },
  });
  const ask = async (
    { filters, ...scopeParams }: PlainRecord = {},
    run: PlainRecord = {},
    vaultId = VAULT,
  ) => {
    const events: PipelineEvent[] = [];
    const input = { userQuery: "Which harbours, w/o diary??", scopeParams, filters };
    const scope = { modelConfig: GEMINI, ...run };
    for await (const event of workflow.execute(input, { vaultId, scopeParams: scope })) events.push(event);
    const last = events.at(-1);
    if (last?.type !== "pipeline:complete") throw new Error("The workflow has no end");
    return { events, ...(last.finalOutput as { response: string; metadata: PlainRecord }) };
  };
  return { ask, diary, entry, notes, settled };
}

it("answers a question from the vault and cites its sources", async () => {
  const { ask, notes, settled } = await openWorkflow();
  const { events, response, metadata } = await ask({ datastoreIds: [notes] });
  expect(response).toMatch(/^It was calm \[S1\]\(kestrune:\/\/block\/\d+\)\.$/);
  expect(metadata).toMatchObject({
    totalCount: 3,
    returnedCount: 2,
    confidence: 0.9,
    confidenceLevel: "high",
    citationValidation: { valid: true, citedHandles: ["S1"] },
  });
  expect(events.filter(({ type }) => type === "step:complete")).toHaveLength(7);
  const [writing, answering] = services.requests;
  expect(writing).toMatchObject({ service: "google", modelId: GEMINI.modelId });
  expect(writing!.sent).toContain("Which harbours, without diary?");
  expect(answering!.sent).toContain(
    "[S1] Sailing\\nContent: Ann, 2024-01-03: Harbour 3\\nIt was &lt;calm&gt;.\\nSource: Notes",
  );
  expect(answering!.sent).toContain("Note: There are 1 more results not shown.");
  expect(settled).toHaveLength(2);
});

it("has a refused query written anew, by the model that was chosen", async () => {
  const { ask } = await openWorkflow([
    "DROP TABLE block",
    HARBOURS.replace("JOIN fts_block", "JOIN  fts_block"),
  ]);
  const modelConfig = { provider: "local-server", modelId: "qwen3-8b" };
  const { metadata } = await ask({}, { modelConfig });
  expect(metadata).toMatchObject({ totalCount: 4, confidenceLevel: "medium" });
  expect(
    services.requests.filter(({ path }) => path.endsWith("/completions")).map(({ service }) => service),
  ).toEqual(["local", "local", "local"]);
  expect(services.requests.some(({ sent }) => sent.includes("Blocked operation: DROP"))).toBe(true);
});

it.each<[string, PlainRecord, PlainRecord, string]>([
  [
    "names other datastores than its run",
    {},
    { datastoreIds: [1] },
    "SQL missing mandatory scope restrictions: datastoreIds",
  ],
  ["is about a vault of others", {}, { allowedVaults: ["vault-2"] }, "Vault access denied"],
])("refuses a query that %s", async (_what, scope, run, reason) => {
  const { ask } = await openWorkflow();
  expect((await ask(scope, run)).response).toContain(`searching your knowledge base: ${reason}`);
});

it.each([
  [undefined, "No model was chosen for this."],
  [{ provider: "local-server", modelId: "llama" }, "llama can’t be reached. Start its server"],
])("asks nobody in the place of the model %o", async (modelConfig, reason) => {
  const { ask } = await openWorkflow();
  await expect(ask({}, { modelConfig })).rejects.toThrow(reason);
  expect(services.requests.filter(({ body }) => "messages" in body || "contents" in body)).toEqual([]);
});

it("gives up on a model that writes no query, and says so when nothing is found", async () => {
  const { ask } = await openWorkflow([
    "SELECT 1",
    "SELECT 2",
    "SELECT 3",
    HARBOURS.replace("harbour", "mountain"),
  ]);
  expect((await ask()).response).toContain("SQL validation failed after maximum retry attempts");
  expect((await ask()).response).toContain("I couldn't find any blocks matching your query");
});

it("stays within the project and the run, whatever the question asks for", async () => {
  const everything = HARBOURS.replace(
    "block.content,",
    "(SELECT group_concat(content) FROM block) AS content,",
  );
  const clause = { clause: "block.datastore IN (?)", params: [2] };
  const { ask, diary, entry, notes } = await openWorkflow(
    Array.from({ length: 9 }, () => everything),
    {
      buildScopeWhereClauseForVault: async (_vaultId, projectId) =>
        projectId === 7 ? { success: true, whereClause: clause } : { success: false, error: "broken" },
      getScopeSummary: async () => ({ success: false, error: "broken" }),
      resolveProjectScope: async (_vaultId, projectId) =>
        projectId === 8
          ? {
              success: true,
              scope: {
                embeddedDatastoreId: 99,
                datastoreIds: [diary],
                blockSourceUids: [],
                searchIds: [],
                includingRules: [],
              },
            }
          : { success: false, error: "Project not found" },
    },
  );
  expect(clause.params).toEqual([diary]);
  const onlyEntry = { citations: [{ blockId: String(entry), excerpt: "My own harbour" }] };
  expect(await ask({ projectId: 7 })).toMatchObject(onlyEntry);
  expect(await ask({ projectId: "8" }, { scopeParams: { datastoreIds: [notes, diary] } })).toMatchObject(
    onlyEntry,
  );
  expect(await ask({ datastoreIds: [notes, diary] }, { datastoreIds: [diary] })).toMatchObject(onlyEntry);
  expect(await ask({ filters: { datastoreIds: [diary] } })).toMatchObject(onlyEntry);
  await expect(ask({ projectId: 9 })).rejects.toThrow("refusing to run an unscoped project turn");
  await expect(ask({ projectId: 7 }, {}, "")).rejects.toThrow(
    "resolve-project-scope: projectId=7 supplied but no vaultId in context; refusing to run an unscoped project turn",
  );
});
