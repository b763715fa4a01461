import { expect, it } from "vitest";
import { startProjects, VAULT } from "../../../projects/testing/start-projects.ts";
import { narrowScopeOfTools } from "./narrow-scope-of-tools.ts";

it("a run about one kind of sources reads nothing that its project's searches find elsewhere", async () => {
  const { addDatastore, vault } = await startProjects();
  const [letters, diary] = [addDatastore("Letters").toString(), addDatastore("Diary").toString()];
  const sql = "SELECT datasource FROM datastore WHERE _id = ?";
  const { datasource } = vault.get<{ datasource: number }>(sql, letters)!;
  const run = { vaultId: VAULT, threadId: "thread", scopeParams: { datasourceIds: [datasource] } };
  const project = { source: "project", vaultId: VAULT, lockSource: "project-live" } as const;
  const datastoreScope = { ...project, datastoreIds: [letters, diary], searchRuleIds: ["1"] };
  expect(narrowScopeOfTools({ ...run, datastoreScope }, { vault: () => vault })).toMatchObject({
    datastoreIds: [letters],
    searchRuleIds: [],
  });
});
