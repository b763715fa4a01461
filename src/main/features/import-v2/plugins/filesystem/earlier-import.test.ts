import { expect, it } from "vitest";
import { addRow } from "../../../../database/vault/testing/temp-vault.ts";
import type { PipelineContext } from "../../framework/pipeline-context.ts";
import { createTestVault } from "../../pipeline/testing/import-worker-run.ts";
import { findEarlierImport } from "./earlier-import.ts";

it("knows the workspace of a project's agent again after the application's folder was moved", async () => {
  const { client } = await createTestVault();
  const datasource = addRow(client.db, "datasource", {});
  const datastore = addRow(client.db, "datastore", { datasource });
  const rootId = addRow(client.db, "block", { source_uid: "agent-workspace:root:garden", datastore });
  for (const workspace of ["lost", "kept"]) {
    const source_uid = `agent-workspace:filesystem:/former/place/${workspace}/plan.md`;
    addRow(client.db, "block", { source_uid, datastore, container: rootId, root_id: rootId });
  }
  const find = (path: string) => {
    const refs = { datastoreId: datastore, regionScope: { rootId } };
    const context = { refs, input: { source: { type: "directory", path } } } as unknown as PipelineContext;
    return findEarlierImport("filesystem", context, client)?.rootUid;
  };
  expect(find("/present/place/kept")).toBe("filesystem:/former/place/kept");
  expect(find("/present/place/new")).toBeUndefined();
});
