import { z } from "zod";

const ColumnSchema = z.object({
  name: z.string(),
  type: z.string(),
  purpose: z.string(),
  sensitive: z.boolean().optional(),
});

const ExampleSchema = z.object({
  /** In SQL. */
  query: z.string(),
  description: z.string(),
  tags: z.array(z.string()).optional(),
});
export type SchemaExample = z.output<typeof ExampleSchema>;

/** A table as a model that writes SQL has to know it. */
export const SchemaEntitySchema = z.object({
  name: z.string(),
  tableName: z.string(),
  purpose: z.string(),
  category: z.string(),
  columns: z.array(ColumnSchema),
  commonOperations: z.array(z.string()).optional(),
  /** From public to restricted. */
  sensitivity: z.int().min(0).max(3),
  examples: z.array(ExampleSchema).optional(),
});
export type SchemaEntity = z.output<typeof SchemaEntitySchema>;

const RelationshipSchema = z.object({ from: z.string(), to: z.string(), joinPath: z.string() });
export type SchemaRelationship = z.output<typeof RelationshipSchema>;

export const SchemaDescriptionSchema = z.object({
  entities: z.record(z.string(), SchemaEntitySchema),
  relationships: z.array(RelationshipSchema),
});
export type SchemaDescription = z.output<typeof SchemaDescriptionSchema>;
