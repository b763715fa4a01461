import { expect, it } from "vitest";
import { agentContext, userContext } from "../../database/testing/test-contexts.ts";
import { addRow, tempVault } from "../../database/vault/testing/temp-vault.ts";
import { fetchBlocksById } from "../vault-query/fetch-blocks-by-id.ts";
import { READS_EVERYTHING, readingScopeOf } from "./reading-scope.ts";
import { findHiddenDatastores } from "./visible-datastores.ts";

const VAULT = "vault-1a";

function vaultWithSecrets() {
  const vault = tempVault();
  const open = addRow(vault, "datasource", { name: "notes" });
  const closed = addRow(vault, "datasource", { name: "diary", ai_access: "denied" });
  const addDatastore = (values: object) => addRow(vault, "datastore", { datasource: open, ...values });
  return {
    vault: vault.raw,
    notes: addDatastore({ name: "Notes" }),
    doomed: addDatastore({ name: "Old notes", status: "deleting" }),
    denied: addDatastore({ name: "Secrets", ai_access: "denied" }),
    ofDeniedSource: addDatastore({ name: "Diary", datasource: closed }),
    ofProject: addDatastore({ name: "Drafts", ai_access: "denied", source_domain: "project" }),
  };
}

it("hides from each caller what is not there for it", () => {
  const { vault, notes, doomed, denied, ofDeniedSource, ofProject } = vaultWithSecrets();
  const hidden = (scope: Parameters<typeof findHiddenDatastores>[1]) => [
    ...findHiddenDatastores(vault, scope),
  ];
  expect(hidden(READS_EVERYTHING)).toEqual([doomed]);
  expect(hidden({ isForAi: true })).toEqual([doomed, denied, ofDeniedSource, ofProject]);
  const ofScope = { isForAi: true, datastoreIds: [notes, denied, ofProject] };
  expect(hidden(ofScope)).toEqual([doomed, denied, ofDeniedSource]);
  expect(hidden({ isForAi: true, datastoreIds: [] })).toHaveLength(5);
});

it("knows the callers that act for an AI, and their scopes", () => {
  const agent = agentContext("trusted", VAULT);
  expect(readingScopeOf({ ctx: userContext(VAULT), surface: "in-app" }, VAULT)).toEqual(READS_EVERYTHING);
  expect(readingScopeOf({ ctx: userContext(VAULT), surface: "mcp" }, VAULT)).toEqual({ isForAi: true });
  expect(readingScopeOf({ ctx: agent }, VAULT)).toEqual({ isForAi: true });
  agent.updatePath("capabilities", "data", "datastoreScope", {
    source: "project",
    vaultId: VAULT,
    datastoreIds: ["4", "notes"],
    lockSource: "project-live",
  });
  expect(readingScopeOf({ ctx: agent }, "1a")).toEqual({ isForAi: true, datastoreIds: [4] });
  expect(readingScopeOf({ ctx: agent }, "vault-2b")).toEqual({ isForAi: true, datastoreIds: [] });
});

it("loads blocks with what they belong to", () => {
  const { vault, notes } = vaultWithSecrets();
  const add = (content: string) =>
    vault
      .prepare(
        `INSERT INTO block (source_uid, content, sequence, ctime, mtime, datastore, annotations_text,
           annotations_blocks, annotations_marks, id_path) VALUES (?, ?, 1, 1, 1, ?, '', '[]', '[]', '[]')`,
      )
      .run(content, content, notes).lastInsertRowid as number;
  const one = add("one");
  const two = add("two");
  const found = fetchBlocksById(vault, [two, 99, one, two]);
  expect(found).toMatchObject([
    { block: { _id: two, content: "two" }, datastore: { _id: notes, name: "Notes" } },
    { block: { _id: one }, datasource: { name: "notes" } },
  ]);
});
