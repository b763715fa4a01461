import type { Schema } from "apache-arrow";
import { normalizeVaultId } from "../collection-manager.ts";
import type { VectorCollectionMetadata } from "../vector-collection.ts";
import type { LanceFolder } from "./lance-folder.ts";
import { loadArrow } from "./lance-library.ts";
import { matchValues } from "./match-values.ts";

export const REGISTER_TABLE = "kestrune_vector_collections";
export const UNKNOWN_MODEL = "unknown";

type RegisterRow = VectorCollectionMetadata & { readonly collectionName: string };

/** What the collections of a folder record about themselves. */
export async function readRegister(folder: LanceFolder): Promise<Map<string, VectorCollectionMetadata>> {
  const rows = await folder.withTable<RegisterRow[]>(REGISTER_TABLE, [], (table) => table.query().toArray());
  return new Map(
    rows.map(
      ({
        collectionName,
        vaultId,
        collectionType,
        embeddingModel,
        embeddingDimension,
        createdAt,
        schemaVersion,
      }) => [
        collectionName,
        { vaultId, collectionType, embeddingModel, embeddingDimension, createdAt, schemaVersion },
      ],
    ),
  );
}

export async function register(
  folder: LanceFolder,
  collectionName: string,
  metadata: VectorCollectionMetadata,
): Promise<void> {
  await folder.createTable(REGISTER_TABLE, registerSchema());
  const row = { collectionName, ...metadata, updatedAt: Date.now() };
  await folder.withTable(REGISTER_TABLE, undefined, async (table) => {
    await table.mergeInsert("collectionName").whenMatchedUpdateAll().whenNotMatchedInsertAll().execute([row]);
  });
}

export async function unregister(folder: LanceFolder, collectionName: string): Promise<void> {
  await folder.withTable(REGISTER_TABLE, undefined, async (table) => {
    await table.delete(matchValues("collectionName", [collectionName]));
  });
}

/** Only vectors of one model and length can be compared. */
export function isCompatible(stored: VectorCollectionMetadata, wanted: VectorCollectionMetadata): boolean {
  const models = [stored.embeddingModel, wanted.embeddingModel];
  return (
    bareVaultId(stored) === bareVaultId(wanted) &&
    stored.collectionType === wanted.collectionType &&
    stored.embeddingDimension === wanted.embeddingDimension &&
    (models.includes(UNKNOWN_MODEL) || models[0] === models[1])
  );
}

function bareVaultId({ vaultId }: VectorCollectionMetadata): string {
  return normalizeVaultId(vaultId).toLowerCase();
}

function registerSchema(): Schema {
  const { Field, Float64, Schema, Utf8 } = loadArrow();
  const text = (name: string) => new Field(name, new Utf8(), false);
  const number = (name: string) => new Field(name, new Float64(), false);
  return new Schema([
    text("collectionName"),
    text("vaultId"),
    text("collectionType"),
    text("embeddingModel"),
    number("embeddingDimension"),
    number("createdAt"),
    number("schemaVersion"),
    number("updatedAt"),
  ]);
}
