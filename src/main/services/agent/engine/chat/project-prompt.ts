import { findService } from "../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { estimateTokens } from "../../../../libs/estimate-tokens.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { HasTool } from "../../../vault-query/reading/tell-part.ts";
import { escapeXmlText } from "../../agents/escape-xml-text.ts";
import {
  mergePromptContributions,
  type PromptContributionSet,
} from "../../memory/context/project/merge-prompt-contributions.ts";
import { resolveProjectAdditionalDocumentsStep } from "../../memory/context/project/resolve-project-additional-documents-step.ts";
import { resolveProjectInstructionsStep } from "../../memory/context/project/resolve-project-instructions-step.ts";
import type {
  PromptContribution,
  PromptLayerIndex,
} from "../../memory/context/prompt/prompt-contribution.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { ThreadAuthority } from "../thread-authority.ts";

export interface ProjectPromptRequest {
  readonly executionId: string;
  readonly threadId: string;
  readonly agentId: string;
  readonly vaultId: string;
  readonly scopeParams?: ScopeParams | undefined;
  readonly userQuery: string;
  readonly hasTool: HasTool;
  /** How many tokens the model reads. */
  readonly inputBudget: number;
}

interface IncludedDocumentsRequest extends Omit<ProjectPromptRequest, "inputBudget"> {
  readonly projectId: string | number;
  /** Of all documents together. */
  readonly mostTokens: number;
}

export interface IncludedDocumentContributions extends PromptLayerIndex {
  readonly contributions: readonly PromptContribution[];
}

type ThreadSource = Pick<ThreadAuthority, "getThreadMetadata">;

const NO_DOCUMENTS: IncludedDocumentContributions = { contributions: [], contributionsById: {} };
/** Rules, tools, the question and what was said before need room as well. */
const LARGEST_SHARE_OF_BUDGET = 1 / 3;
/** Stands for a question without words. */
const NO_QUERY = "_";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.engine");

/** What a project has its assistant heed and read. A failure costs the run these texts, no more. */
export async function resolveProjectPromptContributions(
  request: ProjectPromptRequest,
  threads: ThreadSource,
): Promise<PromptContributionSet> {
  const {
    executionId,
    threadId,
    agentId,
    vaultId,
    scopeParams = {},
    userQuery,
    hasTool,
    inputBudget,
  } = request;
  const { projectId } = scopeParams;
  if (!projectId || !vaultId) return { contributions: [] };
  const run = { executionId, agentId, projectId };
  try {
    const input = { userQuery: userQuery || NO_QUERY, scopeParams };
    const instructions = await resolveProjectInstructionsStep.execute(input, { vaultId, hasTool });
    const { promptContributions, promptLayer } = instructions;
    const taken = promptContributions.reduce((sum, { content }) => sum + estimateTokens(content), 0);
    const mostTokens = Math.max(Math.floor(inputBudget * LARGEST_SHARE_OF_BUDGET) - taken, 0);
    const documents = await resolveIncludedAdditionalDocuments(
      { ...request, projectId, scopeParams, mostTokens },
      threads,
    ).catch((error) => {
      const message =
        "Failed to resolve project additional-document contributions; turn proceeds without them";
      logger.error(message, { ...run, threadId, error: messageOf(error) });
      return NO_DOCUMENTS;
    });
    return mergePromptContributions({ contributions: promptContributions, promptLayer }, documents);
  } catch (error) {
    const message = "Failed to resolve project instruction contributions; proceeding with vault-default only";
    logger.warn(message, { ...run, error: messageOf(error) });
    return { contributions: [] };
  }
}

/**
 * The project's documents that the user wants to be read in this conversation, as far as they are still there, in the order in
 * which they were chosen.
 */
export async function resolveIncludedAdditionalDocuments(
  { threadId, vaultId, projectId, scopeParams, userQuery, hasTool, mostTokens }: IncludedDocumentsRequest,
  threads: ThreadSource,
): Promise<IncludedDocumentContributions> {
  const metadata = await threads.getThreadMetadata(threadId);
  const chosen = metadata?.includedDocumentViewIds;
  const wantedIds = Array.isArray(chosen) ? [...new Set(chosen.map(String))] : [];
  if (wantedIds.length === 0) return NO_DOCUMENTS;
  const projects = findService(ServiceTokens.ProjectSubsystem)?.getService();
  if (!projects) return NO_DOCUMENTS;
  const { views } = await projects.listDocumentViews(vaultId, Number(projectId));
  const names = new Map(views.map(({ id, name }) => [String(id), name]));
  const includedViewIds = wantedIds.filter((id) => names.has(id));
  if (includedViewIds.length === 0) return NO_DOCUMENTS;
  const { promptContributions, promptLayer } = await resolveProjectAdditionalDocumentsStep.execute(
    { userQuery: userQuery || NO_QUERY, scopeParams, includedViewIds },
    { vaultId, hasTool, mostTokens },
  );
  const contributionsById = promptLayer?.contributionsById ?? {};
  // A list says little to whoever doesn't know what it lists.
  const contributions = promptContributions.map((contribution) => {
    const viewId = contributionsById[contribution.id]?.documentViewId ?? "";
    const name = names.get(viewId) ?? "";
    const content = `<document title="${escapeXmlText(name)}" viewId="${escapeXmlText(viewId)}">\n${contribution.content}\n</document>`;
    return { ...contribution, content };
  });
  return { contributions, contributionsById };
}
