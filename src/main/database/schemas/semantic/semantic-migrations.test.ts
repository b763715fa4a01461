import { expect, it } from "vitest";
import { addRow } from "../../testing/add-row.ts";
import { applicationDatabase } from "../../testing/application-database.ts";

it("tells each item the model of its collection, under the model's present name", async () => {
  const { connection, migrate } = await applicationDatabase("semantic", 1);
  const models = { a: "local:nomic", b: "openai:small", c: "default" };
  for (const [key, model] of Object.entries(models)) {
    addRow(connection, "semantic_collections", { key, model_key: model });
  }
  // The ids lie far apart, as they do where many items were deleted.
  const items = [1, 2, 4_999, 5_001, 90_000_000];
  for (const id of items) {
    for (const [index, collection] of Object.keys(models).entries()) {
      addRow(connection, "semantic_items", {
        id: id * 10 + index,
        item_guid: `${collection}${id}`,
        collection_key: collection,
      });
    }
  }

  expect(await migrate()).toBeUndefined();

  expect(
    connection.all(
      "SELECT collection_key AS key, model_key AS model, count(*) AS items FROM semantic_items GROUP BY 1, 2",
    ),
  ).toEqual([
    { key: "a", model: "local-llama:nomic", items: items.length },
    { key: "b", model: "openai:small", items: items.length },
    { key: "c", model: null, items: items.length },
  ]);
  expect(connection.get("SELECT model_key FROM semantic_collections WHERE key = 'a'")).toEqual({
    model_key: "local-llama:nomic",
  });
});

it("renames the models of items that already name theirs", async () => {
  const { connection, migrate } = await applicationDatabase("semantic", 1);
  connection.run("ALTER TABLE semantic_items ADD COLUMN model_key TEXT");
  addRow(connection, "semantic_items", { collection_key: "blocks.text.768", model_key: "local:nomic" });

  expect(await migrate()).toBeUndefined();

  expect(connection.all("SELECT model_key FROM semantic_items")).toEqual([
    { model_key: "local-llama:nomic" },
  ]);
});
