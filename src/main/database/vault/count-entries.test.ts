import { expect, it } from "vitest";
import { countEntriesOfAll } from "./count-entries.ts";
import { addRow, tempVault } from "./testing/temp-vault.ts";

it("counts what people take for the entries of a source", () => {
  const vault = tempVault();
  const hold = (datasourceName: string, blocks: readonly object[], status = "active") => {
    const datasource = addRow(vault, "datasource", { name: datasourceName });
    const datastore = addRow(vault, "datastore", { datasource, status });
    for (const block of blocks) addRow(vault, "block", { datastore, is_entry: 1, container: 1, ...block });
  };
  vault.raw.pragma("foreign_keys = OFF");
  hold("ics-calendar", [{ container: null }, {}, {}, { is_entry: 0 }, { is_entry: 0, container: null }]);
  hold("outlook-pst", [{ source_uid: "pst:message:1" }, { source_uid: "pst:contact:1" }, { is_entry: 0 }]);
  hold("codex-local", [{ metadata: '{"processed_data":{"blockType":"artifact_file"}}' }, { metadata: null }]);
  const ofTelegram = ["telegram_account_1", "telegram_chat_1", "telegram_contact_0_Ann"];
  hold(
    "telegram",
    ofTelegram.map((source_uid) => ({ source_uid })),
  );
  hold("claude", [{ container: null }, {}, { is_entry: 0, container: null }]);
  hold("markdown", [{ container: null }], "deleting");
  expect(countEntriesOfAll(vault)).toEqual([
    { datastoreId: 1, all: 2, others: 0 },
    { datastoreId: 2, all: 2, others: 1 },
    { datastoreId: 3, all: 2, others: 1 },
    { datastoreId: 4, all: 3, others: 2 },
    { datastoreId: 5, all: 2, others: 1 },
  ]);
});
