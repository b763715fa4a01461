import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { WhereClausePartSchema } from "../generated-sql/where-clause-part.ts";
import { defineStep, type RunContext } from "./knowledge-step.ts";
import { normalizeUserQuery } from "./normalize-user-query.ts";
import { type QueryScope, QuestionOptionsSchema, toConditions } from "./query-scope.ts";
import { QuestionSchema } from "./resolve-project-scope-step.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workflows.parse-query-scope");

const ParsedQuestionSchema = QuestionOptionsSchema.extend({
  userQuery: z.string(),
  whereClauseParts: z.array(WhereClausePartSchema),
  scopeDescription: z.string(),
  hasScope: z.boolean(),
});

export const parseQueryScopeStep = defineStep({
  id: "parse-query-scope",
  description: "Parse user query and build WHERE clause scope context",
  inputSchema: QuestionSchema,
  outputSchema: ParsedQuestionSchema,
  async execute({ scopeParams, ...question }, context) {
    const userQuery = normalizeUserQuery(question.userQuery);
    const scope = chooseScope(scopeParams, context);
    const conditions = toConditions(scope);
    const hasScope = conditions.length > 0;
    const fragments = conditions.map(({ description }) => description);
    if (scope.searchIds?.length)
      fragments.push(`${scope.searchIds.length} saved search(es) (pending execution)`);
    const scopeDescription = hasScope
      ? `Scoped to: ${fragments.join(", ")}`
      : "No scope restrictions (searching all blocks)";
    logger.info("Parsed query scope", {
      queryLength: userQuery.length,
      conditionCount: conditions.length,
      scopeDescription,
    });
    return { ...question, userQuery, whereClauseParts: conditions, scopeDescription, hasScope };
  },
});

/** What the run says of its scope counts more than what came with the question, but never takes it out of its project. */
function chooseScope(ofQuestion: QueryScope, { scopeParams }: RunContext): QueryScope {
  const ofRun = scopeParams.scopeParams;
  if (!ofRun) return ofQuestion;
  logger.info("Using scopeParams from tool context", {
    hasDatastores: Boolean(ofRun.datastoreIds?.length),
    hasDatasources: Boolean(ofRun.datasourceIds?.length),
    hasTimeRange: ofRun.timeRange !== undefined,
  });
  return { ...ofRun, projectScopeWhereClause: ofQuestion.projectScopeWhereClause };
}
