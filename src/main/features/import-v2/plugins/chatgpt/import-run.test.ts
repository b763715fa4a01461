import { globSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it } from "vitest";
import { createTestVault, runInThread, type TestVault } from "../../pipeline/testing/import-worker-run.ts";
import { rawConversation, writeExport } from "./testing/sample-export.ts";

async function importInThread(vault: TestVault, path: string, datastoreId?: string) {
  const input = { datasourceName: "chatgpt", source: { type: "directory", path }, datastoreId } as const;
  const { result } = await runInThread(vault, input, ({ type }, port) => {
    if (type === "commit-gate-request") port.postMessage({ type: "commit-gate-proceed" });
  });
  if (!result.data.success) throw new Error(result.data.error.message);
  return result.data;
}

it("brings an export into the vault, and finds nothing new in it the next time", async () => {
  const vault = await createTestVault();
  const path = join(vault.folder, "export");
  const parts = ["My cat", { content_type: "image_asset_pointer", asset_pointer: "sediment://file_ab1" }];
  const question = { role: "user", create_time: null, content: { content_type: "multimodal_text", parts } };
  const answer = { create_time: null, content: "A *good* cat\n\n```js\ncat();\n```" };
  writeExport(path, {
    "conversations.json": [rawConversation("c", [question, answer])],
    "file_ab1.png": "pixels",
  });

  const first = await importInThread(vault, path);
  expect(first.statistics.activity).toMatchObject({ blocksAdded: 5 });
  const images = vault.client.db.all("SELECT source_uid FROM block WHERE annotations_blocks LIKE '%res://%'");
  expect(images).toEqual([{ source_uid: "c-m0" }]);
  const [image] = globSync("datastores/*/events/1/resources/*.png", { cwd: vault.folder });
  expect(readFileSync(join(vault.folder, image!), "utf8")).toBe("pixels");

  const second = await importInThread(vault, path, first.datastoreGuid);
  expect(second.statistics.activity).toMatchObject({
    blocksAdded: 0,
    blocksModified: 0,
    blocksUnchanged: 5,
  });
});
