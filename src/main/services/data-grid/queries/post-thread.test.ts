import { expect, it } from "vitest";
import { addRow, tempVault } from "../../../database/vault/testing/temp-vault.ts";
import { listThread } from "./post-thread.ts";

it("finds the posts that answer each other, from any of them", () => {
  const vault = tempVault();
  const datasource = addRow(vault, "datasource", {});
  const [own, other] = [1, 2].map(() => addRow(vault, "datastore", { datasource }));
  const add = (source_uid: string, reply_to?: string, datastore = own) =>
    addRow(vault, "block", {
      datastore,
      source_uid,
      metadata: JSON.stringify({ entity: { type: "Post", properties: { reply_to } } }),
    });
  const thread = [add("a"), add("b", "a"), add("c", "b"), add("d", "a")];
  const alone = add("e", "somebody else's");
  add("f", "a", other);
  for (const id of thread) expect(listThread(vault, id).toSorted()).toEqual(thread);
  expect(listThread(vault, alone)).toEqual([alone]);
});
