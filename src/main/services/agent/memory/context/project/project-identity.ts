/*
 * Writes the text that tells the model which project it works in, how far that project reaches and
 * what to do about questions beyond it. The resolver checks the ids of the run, finds the project
 * service, loads the project and then its scope, and has the renderer turn both into lines.
 * Whatever is missing or fails on the way ends in null, so a caller has no errors to handle.
 */
import { findService } from "../../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { countOf } from "../../../../../libs/count-of.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PromptContribution } from "../prompt/prompt-contribution.ts";
import type { ProjectRun } from "./project-run.ts";
import { toFramingContribution } from "./to-framing-contribution.ts";

/**
 * A description that is null or blank leaves no trace in the text.
 */
export interface ProjectIdentity {
  readonly projectName: string;
  readonly projectDescription: string | null;
  readonly datastoreCount: number;
  readonly blockCount: number;
  readonly scopeRuleCount: number;
}

const BOUNDARY =
  "This project defines a bounded subset of the user's knowledge base. Its scope decides which datastores, blocks and other resources you can perceive and act on. Anything outside it is not available in this conversation. When an answer would need data from outside the project, say so directly, and let the user decide whether to widen the project's scope or to move the conversation elsewhere.";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.project-identity");

/** Tells the model in which project it works. Nothing where the run has none; a failure costs the run only this text. */
export async function resolveProjectIdentityContribution({
  scopeParams,
  vaultId,
}: ProjectRun): Promise<PromptContribution | null> {
  const projectId = scopeParams?.projectId;
  // A run outside a project is a normal case and isn't logged.
  if (!projectId || !vaultId) return null;
  const id = Number(projectId);
  // Number turns a text such as "x" into NaN, which must not reach the lookup as an id.
  if (!Number.isFinite(id)) {
    logger.warn("Non-numeric projectId in scopeParams — skipping project identity", { projectId });
    return null;
  }
  const projects = findService(ServiceTokens.ProjectSubsystem)?.getService();
  if (!projects) return null;
  try {
    const { project } = await projects.getProjectById(vaultId, id);
    if (!project) {
      const details = { vaultId, projectId };
      logger.warn("Project not found — skipping project identity contribution", details);
      return null;
    }
    const scope = await projects.getScopeSummary(vaultId, id);
    // A scope that can't be summarised doesn't cost the whole text: the name, description and
    // boundary are still given, with counts of 0.
    const summary = scope.success ? scope.summary : undefined;
    const text = renderProjectIdentityText({
      projectName: project.name,
      projectDescription: project.description,
      datastoreCount: summary?.datastoreIds.length ?? 0,
      blockCount: summary?.totalBlockCount ?? 0,
      scopeRuleCount: summary?.ruleContributions.length ?? 0,
    });
    return toFramingContribution(project, "identity", text);
  } catch (error) {
    // Errors of the service end here as a warning. The steps that pass on the user's instructions
    // do the opposite and throw.
    logger.warn(
      "Failed to resolve project identity contribution — skipping (turn will continue with identity baseline only)",
      { error: messageOf(error), vaultId, projectId },
    );
    return null;
  }
}

export function renderProjectIdentityText(identity: ProjectIdentity): string {
  // Trimmed first, so that a description of spaces is dropped together with the blank line before
  // it.
  const description = identity.projectDescription?.trim();
  return [
    `You are operating inside the project "${identity.projectName}".`,
    ...(description ? ["", description] : []),
    "",
    BOUNDARY,
    "",
    "Currently in scope for this project:",
    "",
    `- ${countOf(identity.datastoreCount, "datastore")}`,
    `- Approximately ${countOf(identity.blockCount, "block")}`,
    `- ${countOf(identity.scopeRuleCount, "active scope rule")}`,
  ].join("\n");
}
