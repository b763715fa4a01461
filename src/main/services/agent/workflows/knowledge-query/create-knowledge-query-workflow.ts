/*
 * Assembles the pipeline that turns a question into a cited answer. The project and query scope
 * come first, then the schema, then the query is written, run and formatted, and the last step
 * words the answer. The order matters because a step works on what the earlier ones found out.
 */
import { createSequentialPipeline, type Pipeline } from "../create-sequential-pipeline.ts";
import { ScopedQueryProcesses } from "../scoped-query/scoped-query-processes.ts";
import { executeSqlStep, type Vaults } from "./execute-sql-step.ts";
import { formatResultsStep } from "./format-results-step.ts";
import { generateResponseStep } from "./generate-response-step.ts";
import { generateSqlStep } from "./generate-sql-step.ts";
import { loadSchemaContextStep } from "./load-schema-context-step.ts";
import { parseQueryScopeStep } from "./parse-query-scope-step.ts";
import { type ProjectScopeSource, resolveProjectScopeStep } from "./resolve-project-scope-step.ts";
import { type WorkflowModelParts, WorkflowModels } from "./workflow-models.ts";

export interface KnowledgeQueryParts extends WorkflowModelParts {
  readonly vaults: Vaults;
  /**
   * A function, because the source is asked for when needed and may be undefined.
   */
  readonly findProjects: () => ProjectScopeSource | undefined;
}

export const KNOWLEDGE_QUERY_WORKFLOW_ID = "smart-sql-query-workflow-v2";

/** Answers a question about a vault's content: a model writes the query for it, and then the answer from what that finds. */
export function createKnowledgeQueryWorkflow({
  vaults,
  findProjects,
  ...parts
}: KnowledgeQueryParts): Pipeline {
  // Both are made once per workflow, not per run: the two steps that use a model share the models,
  // and writing and running the query share the processes.
  const models = new WorkflowModels(parts);
  const queries = new ScopedQueryProcesses();
  return createSequentialPipeline(KNOWLEDGE_QUERY_WORKFLOW_ID, [
    resolveProjectScopeStep(findProjects),
    parseQueryScopeStep,
    loadSchemaContextStep,
    generateSqlStep(models, queries),
    executeSqlStep(vaults, queries),
    formatResultsStep,
    generateResponseStep(models),
  ]);
}
