import { z } from "zod";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import { CitationValidationSchema } from "../../../vault-query/citations/validate-citations.ts";
import type { PipelineStep } from "../create-sequential-pipeline.ts";
import { describeAnswerTask } from "./describe-answer-task.ts";
import { FormattedResultsSchema, WorkflowCitationSchema } from "./format-results-step.ts";
import { ConfidenceSchema } from "./generate-sql-step.ts";
import { defineStep, type RunContext } from "./knowledge-step.ts";
import { linkifyWorkflowCitations } from "./linkify-workflow-citations.ts";
import type { WorkflowModels } from "./workflow-models.ts";

type FormattedResults = z.output<typeof FormattedResultsSchema>;

const TEMPERATURE = 0.3;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.workflow.generate-response");

const ResponseSchema = z.object({
  response: z.string(),
  citations: z.array(WorkflowCitationSchema),
  metadata: z.object({
    totalCount: z.number(),
    returnedCount: z.number(),
    executionTimeMs: z.number(),
    sqlQuery: z.string(),
    ...ConfidenceSchema.shape,
    citationValidation: CitationValidationSchema.optional(),
  }),
});

export function generateResponseStep(models: WorkflowModels): PipelineStep {
  return defineStep({
    id: "generate-response",
    description: "Have a model answer the question from the sources",
    inputSchema: FormattedResultsSchema,
    outputSchema: ResponseSchema,
    async execute(results, context) {
      const { citations, summary, executionTimeMs, executedQuery } = results;
      const { confidence, confidenceLevel, confidenceReason } = results;
      const metadata = {
        totalCount: summary.totalCount,
        returnedCount: summary.returnedCount,
        executionTimeMs,
        sqlQuery: executedQuery,
        confidence,
        confidenceLevel,
        confidenceReason,
      };
      const apology = apologize(results);
      if (apology) return { response: apology, citations: [], metadata };
      const { response, validation } = linkifyWorkflowCitations(
        await writeAnswer(models, results, context),
        citations,
      );
      logger.info("Generated response", { length: response.length, valid: validation.valid });
      return { response, citations, metadata: { ...metadata, citationValidation: validation } };
    },
  });
}

function apologize({ success, error, citations, userQuery }: FormattedResults): string | undefined {
  if (!success) {
    return `I encountered an error while searching your knowledge base: ${error || "Unknown error"}. Please try rephrasing your query or adjusting the scope filters.`;
  }
  if (citations.length > 0) return undefined;
  return `I couldn't find any blocks matching your query "${userQuery}". Try:
- Using different search terms
- Broadening your scope filters
- Checking if the content exists in your knowledge base`;
}

/** Without an answer from the model, the sources themselves have to do. */
async function writeAnswer(
  models: WorkflowModels,
  results: FormattedResults,
  context: RunContext,
): Promise<string> {
  const model = await models.resolveWorkflowModel(context);
  try {
    const task = { ...describeAnswerTask(results), temperature: TEMPERATURE };
    return (await models.write(model, task, context)) || "Unable to generate response.";
  } catch (error) {
    logger.warn("Response generation failed", { error: messageOf(error) });
    const { summary, userQuery, formattedContext } = results;
    return `Here are the top ${summary.returnedCount} results for "${userQuery}":\n\n${formattedContext}`;
  }
}
