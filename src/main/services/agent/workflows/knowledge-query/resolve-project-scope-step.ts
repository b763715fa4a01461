import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { ProjectService } from "../../../projects/project-service.ts";
import type { ProjectScope } from "../../../projects/scope/project-scopes.ts";
import type { PipelineStep } from "../create-sequential-pipeline.ts";
import type { WhereClausePart } from "../generated-sql/where-clause-part.ts";
import { defineStep } from "./knowledge-step.ts";
import {
  type QueryScope,
  QueryScopeSchema,
  QuestionOptionsSchema,
  RequestedScopeSchema,
} from "./query-scope.ts";

export type ProjectScopeSource = Pick<
  ProjectService,
  "buildScopeWhereClauseForVault" | "getScopeSummary" | "resolveProjectScope"
>;

const logger = OTelLoggerFactory.getLogger("kestrune.agent.resolve-project-scope");

const UserQuerySchema = z
  .string()
  .min(1, "Query cannot be empty")
  .max(2000, "Query exceeds maximum length of 2000 characters");

export const QuestionSchema = QuestionOptionsSchema.extend({
  userQuery: UserQuerySchema,
  scopeParams: QueryScopeSchema.default({}),
});

/** A question in a project is answered from what the project covers, or not at all. */
export function resolveProjectScopeStep(findProjects: () => ProjectScopeSource | undefined): PipelineStep {
  return defineStep({
    id: "resolve-project-scope",
    description: "Build project scope WHERE clause using SQL view for zero-latency scope resolution",
    inputSchema: QuestionSchema.extend({ scopeParams: RequestedScopeSchema.default({}) }),
    outputSchema: QuestionSchema,
    async execute(question, { vaultId, scopeParams: run }) {
      const { projectId: namedId, ...requested } = question.scopeParams;
      const projectId = run.scopeParams?.projectId ?? run.projectId ?? namedId;
      if (projectId === undefined) return question;
      if (!vaultId) {
        logger.error("No vaultId in context — cannot resolve project scope");
        throw refusal(`projectId=${projectId} supplied but no vaultId in context`);
      }
      const projects = findProjects();
      if (!projects) throw refusal(`projectId=${projectId} supplied but there are no projects`);
      return { ...question, scopeParams: await addProject(projects, vaultId, Number(projectId), requested) };
    },
  });
}

async function addProject(
  projects: ProjectScopeSource,
  vaultId: string,
  projectId: number,
  requested: QueryScope,
): Promise<QueryScope> {
  const [built, counted] = await Promise.all([
    projects.buildScopeWhereClauseForVault(vaultId, projectId),
    projects.getScopeSummary(vaultId, projectId),
  ]);
  if (built.success) {
    const blockCount = counted.success ? counted.summary.totalBlockCount : undefined;
    logger.info("Project scope resolved via WHERE clause", { projectId, blockCount });
    return { ...requested, projectScopeWhereClause: { ...built.whereClause, blockCount } };
  }
  const resolved = await projects.resolveProjectScope(vaultId, projectId);
  if (!resolved.success) {
    throw refusal(`the scope of projectId=${projectId} can't be resolved (${resolved.error})`);
  }
  logger.info("Project scope resolved via flat IDs (fallback)", { projectId });
  return { ...requested, projectScopeWhereClause: toCondition(resolved.scope) };
}

/**
 * Of its own, beside whatever else was asked for: only so can nothing widen it. What searches have found is left out, since
 * another source can have a block of the same name.
 */
function toCondition({ embeddedDatastoreId, datastoreIds }: ProjectScope): WhereClausePart {
  const params = [embeddedDatastoreId, ...datastoreIds];
  return { clause: `block.datastore IN (${params.map(() => "?").join(", ")})`, params };
}

function refusal(reason: string): Error {
  return new Error(`resolve-project-scope: ${reason}; refusing to run an unscoped project turn`);
}
