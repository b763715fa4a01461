import { z } from "zod";

const VectorStoreTargetSchema = z.object({
  provider: z.enum(["lancedb", "sqlite-vec"]).optional(),
  rootPath: z.string(),
  collectionName: z.string(),
  vaultId: z.string(),
  datastoreId: z.string().optional(),
});

/** What a job's tasks are made from. Keys of services are never among it. */
export const EmbeddingJobConfigSchema = z
  .object({
    provider: z.enum(["gemini", "openai", "local-llama"]),
    /** "provider:model". */
    modelKey: z.string().min(1),
    /** Of the GGUF file, for local models. */
    modelPath: z.string().optional(),
    consumerName: z.string(),
    defaults: z.object({
      model: z.string(),
      /** Length of the vectors. */
      dimensions: z.int().positive(),
      /** Records in each task. */
      batchSize: z.int().positive(),
    }),
    semanticDbPath: z.string(),
    vectorStore: VectorStoreTargetSchema.optional(),
    /** The vault's block database. */
    vaultDbPath: z.string(),
    /** The import's temporary database, unless a datastore is embedded whole. */
    tempDbPath: z.string().optional(),
    /** The row of the datastore that is embedded whole, from what the vault holds of it. */
    wholeDatastore: z.int().optional(),
    /** Blocks whose vectors go, besides those that the import has removed. */
    deleteGuids: z.array(z.string()).default([]),
    datasourceName: z.string(),
    /** Nothing is embedded: the vectors of all that was removed or changed go. */
    onlyRemovals: z.boolean().default(false),
  })
  .refine(({ tempDbPath, wholeDatastore }) => (tempDbPath === undefined) !== (wholeDatastore === undefined), {
    message: "Either an import or a whole datastore is embedded",
  });
export type EmbeddingJobConfig = z.output<typeof EmbeddingJobConfigSchema>;
