import { z } from "zod";
import { parseRecord } from "../../../../../../shared/values.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import type { PipelineStep } from "../create-sequential-pipeline.ts";
import {
  injectScopeClauses,
  injectScopeParameters,
  placeholdersMatchParameters,
} from "../generated-sql/inject-scope-clauses.ts";
import { keepOutermostLevel } from "../generated-sql/keep-outermost-level.ts";
import { moveTextsToParameters } from "../generated-sql/move-texts-to-parameters.ts";
import { validateSql } from "../generated-sql/validate-sql.ts";
import { type WhereClausePart, WhereClausePartSchema } from "../generated-sql/where-clause-part.ts";
import type { ScopedQueryProcesses } from "../scoped-query/scoped-query-processes.ts";
import { describeSqlTask } from "./describe-sql-task.ts";
import { defineStep } from "./knowledge-step.ts";
import { QuestionWithSchemaSchema } from "./load-schema-context-step.ts";
import { toConditions } from "./query-scope.ts";
import type { WorkflowModels } from "./workflow-models.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.workflow.generate-validate-sql");

const MAX_ATTEMPTS = 3;
const MAX_SQL_LENGTH = 10_000;
const CONFIDENCE_LOST_PER_ATTEMPT = 0.2;
const HIGH_CONFIDENCE = 0.75;
const MEDIUM_CONFIDENCE = 0.45;

const CandidateSchema = z.object({
  sql: z.string().max(MAX_SQL_LENGTH),
  parameters: WhereClausePartSchema.shape.params.default([]),
  explanation: z.string().default(""),
  confidence: z.number().min(0).max(1).catch(0.5),
  confidenceReason: z.string().default(""),
});
type Candidate = ReturnType<typeof moveTextsToParameters<z.output<typeof CandidateSchema>>>;

/** How sure it is that the question was understood. */
export const ConfidenceSchema = z.object({
  confidence: z.number().min(0).max(1),
  confidenceLevel: z.enum(["low", "medium", "high"]),
  confidenceReason: z.string(),
});

export const GeneratedSqlSchema = z.object({
  userQuery: z.string(),
  sqlQuery: z.string(),
  parameters: WhereClausePartSchema.shape.params,
  explanation: z.string(),
  validationPassed: z.boolean(),
  validationWarnings: z.array(z.string()),
  ...ConfidenceSchema.shape,
  whereClauseParts: z.array(WhereClausePartSchema),
});

export function generateSqlStep(models: WorkflowModels, queries: ScopedQueryProcesses): PipelineStep {
  return defineStep({
    id: "generate-validate-sql",
    description: "Have a model write a query for the question, check it and add the scope",
    inputSchema: QuestionWithSchemaSchema,
    outputSchema: GeneratedSqlSchema,
    async execute(question, context) {
      const { userQuery, filters = {} } = question;
      const whereClauseParts = [...question._whereClauseParts, ...toConditions(filters)];
      const model = await models.resolveWorkflowModel(context);
      const task = describeSqlTask(question);
      queries.prepare();
      let errors: readonly string[] = [];
      for (let attempt = 0; attempt < MAX_ATTEMPTS; attempt += 1) {
        const prompt = errors.length > 0 ? `${task.prompt}\n\n${describeErrors(errors)}` : task.prompt;
        const candidate = readCandidate(
          await models.write(model, { ...task, prompt, temperature: 0 }, context),
        );
        const { warnings, ...judged } = judge(candidate);
        errors = judged.errors;
        if (candidate && errors.length === 0) {
          const scoped = addScope(candidate, whereClauseParts);
          const confidence = rateConfidence(candidate, attempt);
          logger.info("Generated SQL", { attempt, warnings, ...confidence });
          return {
            userQuery,
            ...scoped,
            explanation: candidate.explanation,
            validationPassed: true,
            validationWarnings: warnings,
            ...confidence,
            whereClauseParts,
          };
        }
        logger.warn("Generated SQL failed validation", { attempt, errors });
      }
      return {
        userQuery,
        sqlQuery: "",
        parameters: [],
        explanation: "",
        whereClauseParts,
        validationPassed: false,
        validationWarnings: [],
        confidence: 0,
        confidenceLevel: "low" as const,
        confidenceReason: errors.join("; "),
      };
    },
  });
}

/** Some models write something around the object that they are asked for. */
function readCandidate(answer: string): Candidate | undefined {
  const json = answer.slice(answer.indexOf("{"), answer.lastIndexOf("}") + 1);
  const { data: candidate } = CandidateSchema.safeParse(parseRecord(json));
  return candidate && moveTextsToParameters(candidate);
}

function judge(candidate: Candidate | undefined): { errors: readonly string[]; warnings: string[] } {
  if (!candidate) return { errors: ["The answer is not the JSON object that was asked for"], warnings: [] };
  const { errors, warnings } = validateSql(candidate.sqlToCheck);
  const isComplete = placeholdersMatchParameters(candidate.sql, candidate.parameters);
  const mismatch = isComplete ? [] : ["The number of question marks differs from the number of parameters"];
  return { errors: [...errors, ...mismatch], warnings: [...warnings] };
}

function describeErrors(errors: readonly string[]): string {
  return `Your last answer was refused:\n${errors.map((error) => `- ${error}`).join("\n")}\nWrite another one.`;
}

/**
 * The vault itself keeps to the scope. So a condition on a table that the query doesn't have, or calls by another name, is
 * left to it.
 */
function addScope({ sql, parameters }: Candidate, scope: readonly WhereClausePart[]) {
  const parts = scope.filter(({ clause }) => names(sql, /\w+/.exec(clause)?.[0] ?? ""));
  return {
    sqlQuery: injectScopeClauses(sql, parts),
    parameters: injectScopeParameters(sql, parameters, parts),
  };
}

function names(sql: string, table: string): boolean {
  const next = "$|[,;]|(?:NATURAL|LEFT|INNER|CROSS|JOIN|ON|USING|WHERE|GROUP|ORDER|LIMIT)\\b";
  return new RegExp(`\\b(?:FROM|JOIN)\\s+${table}\\s*(?:${next})`, "i").test(keepOutermostLevel(sql));
}

function rateConfidence({ confidence: stated, confidenceReason }: Candidate, failedAttempts: number) {
  const confidence = Math.max(0, stated - failedAttempts * CONFIDENCE_LOST_PER_ATTEMPT);
  const isAtLeast = (level: number) => confidence >= level;
  const lowerLevel = isAtLeast(MEDIUM_CONFIDENCE) ? "medium" : "low";
  const confidenceLevel = isAtLeast(HIGH_CONFIDENCE) ? "high" : lowerLevel;
  return { confidence, confidenceLevel, confidenceReason } as const;
}
