import { LanceFolder } from "../lance-folder.ts";
import { loadArrow } from "../lance-library.ts";

/** A collection from before vectors named their datastore. */
export async function createLegacyCollection(
  rootPath: string,
  name: string,
  rows: readonly { readonly id: string; readonly blockId: string; readonly vector: readonly number[] }[],
): Promise<void> {
  const folder = new LanceFolder(rootPath);
  // Loads the database first, whose own copy of the library is then used.
  await folder.connect();
  const { Field, FixedSizeList, Float32, Float64, Schema, Utf8 } = loadArrow();
  const vector = new FixedSizeList(rows[0]!.vector.length, new Field("item", new Float32(), true));
  const schema = new Schema([
    new Field("id", new Utf8(), false),
    new Field("blockId", new Utf8(), false),
    new Field("vaultId", new Utf8(), false),
    new Field("document", new Utf8(), true),
    new Field("vector", vector, false),
    new Field("createdAt", new Float64(), false),
    new Field("updatedAt", new Float64(), false),
  ]);
  try {
    await folder.createTable(name, schema);
    const complete = rows.map((row) => ({ ...row, vaultId: "", document: null, createdAt: 1, updatedAt: 1 }));
    await folder.withTable(name, undefined, async (table) => {
      await table.add(complete);
    });
  } finally {
    await folder.close();
  }
}
