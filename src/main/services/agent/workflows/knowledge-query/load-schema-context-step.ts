import { z } from "zod";
import { isRecord } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { SchemaEntitySchema } from "../../schema-registry/schema-description.ts";
import { WhereClausePartSchema } from "../generated-sql/where-clause-part.ts";
import { defineStep } from "./knowledge-step.ts";
import { QuestionOptionsSchema } from "./query-scope.ts";
import { VAULT_ENTITIES } from "./vault-entities.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workflows.load-schema-context");

const ScopedQuestionSchema = QuestionOptionsSchema.extend({
  userQuery: z.string(),
  _whereClauseParts: z.array(WhereClausePartSchema),
  _scopeDescription: z.string(),
  _hasScope: z.boolean(),
});

export const SchemaContextSchema = z.object({
  entities: z.record(z.string(), SchemaEntitySchema),
  relationships: z.record(z.string(), z.object({ description: z.string(), joinPath: z.string() })),
  examples: z.array(z.unknown()).optional(),
  hints: z.array(z.string()),
  sensitivity: z.number(),
});
export type SchemaContext = z.output<typeof SchemaContextSchema>;

export const QuestionWithSchemaSchema = ScopedQuestionSchema.extend({ schemaContext: SchemaContextSchema });
export type QuestionWithSchema = z.output<typeof QuestionWithSchemaSchema>;

const RELATIONSHIPS = {
  "block-datastore": {
    description: "Blocks belong to datastores",
    joinPath: "block.datastore = datastore._id",
  },
  "datastore-datasource": {
    description: "Datastores belong to datasources",
    joinPath: "datastore.datasource = datasource._id",
  },
};

const HINTS = [
  "CRITICAL: Use FTS5 (fts_block table) for text search. FTS indexes block.content and block.property_text. NEVER use LIKE on text columns.",
  "Always JOIN with datastore to get datastore.name and datastore._id",
  "Always JOIN with datasource to get datasource.name and datasource._id",
  "Join pattern for datastore: JOIN datastore ON block.datastore = datastore._id",
  "Join pattern for datasource: JOIN datasource ON datastore.datasource = datasource._id",
  "Use block.source_uid for provenance (snake_case column names)",
  "Block columns use snake_case: source_uid, structure_type, root_id, property_text, annotations_text, annotations_blocks, annotations_marks, id_path",
  "Add LIMIT clause (default: 100-200 for search queries)",
  "For temporal queries: Use unixepoch() comparisons on ctime/mtime",
  `FTS5 syntax: fts_block MATCH '"search terms"'`,
  "FTS5 join pattern: JOIN fts_block ON block._id = fts_block.rowid",
  "ctime and mtime are in milliseconds: multiply unixepoch() by 1000. 0 means that the time is unknown",
];
const TIME_HINT = "Time filter example: block.ctime >= unixepoch('now', '-7 days') * 1000";

export const loadSchemaContextStep = defineStep({
  id: "load-schema-context",
  description: "Load rich schema context from registry using query keywords",
  inputSchema: z.preprocess(takeOverScope, ScopedQuestionSchema),
  outputSchema: QuestionWithSchemaSchema,
  async execute(question) {
    const { block, datastore, datasource } = VAULT_ENTITIES;
    logger.info("Schema loaded entities", { entities: Object.keys(VAULT_ENTITIES) });
    const asksForNewest = /recent|last|latest/.test(question.userQuery.toLowerCase());
    return {
      ...question,
      schemaContext: {
        entities: { block, datastore, datasource },
        relationships: RELATIONSHIPS,
        examples: [],
        hints: asksForNewest ? [...HINTS, TIME_HINT] : HINTS,
        sensitivity: Math.max(block.sensitivity, datastore.sensitivity, datasource.sensitivity),
      },
    };
  },
});

/** The scope is carried along under names of its own. */
function takeOverScope(question: unknown): unknown {
  if (!isRecord(question)) return question;
  const { whereClauseParts, scopeDescription, hasScope } = question;
  return {
    _whereClauseParts: whereClauseParts,
    _scopeDescription: scopeDescription,
    _hasScope: hasScope,
    ...question,
  };
}
