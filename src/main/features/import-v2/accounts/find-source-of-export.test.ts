import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { findSourcesOfAccount } from "./find-source-of-export.ts";

it("names first what is closed to the assistant, and then what was updated last", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  const add = (guid: string, values: object = {}, source_uid = "chatgpt_account_ann") => {
    const datastore = addRow(vault, "datastore", {
      guid,
      name: guid,
      status: "active",
      datasource,
      ...values,
    });
    addRow(vault, "block", { datastore, source_uid });
  };
  add("closed", { ai_access: "denied" });
  add("kept up");
  add("left alone");
  add("going", { status: "deleting" });
  add("other", {}, "chatgpt_account_bob");
  const note = (event_id: number, table: string, datastore_guid: string) => {
    addRow(vault, "event", { _id: event_id });
    addRow(vault, table, { event_id, datastore_guid });
  };
  for (const [index, guid] of ["closed", "kept up", "left alone"].entries()) {
    note(index + 1, "event_import", guid);
  }
  note(4, "event_update", "kept up");
  const names = findSourcesOfAccount(vault, "chatgpt_account_ann").map(({ name }) => name);
  expect(names).toEqual(["closed", "kept up", "left alone"]);
});
