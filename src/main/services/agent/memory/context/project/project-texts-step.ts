import type { ProjectResponse } from "../../../../../../../shared/projects/project-record.ts";
import { findService } from "../../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../../core/container/service-tokens.ts";
import type { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { ProjectService } from "../../../../projects/project-service.ts";
import { type HasTool, type ReadsOn, readOnBy } from "../../../../vault-query/reading/tell-part.ts";
import type { ScopeParams } from "../../scope/scope-params.ts";
import type { PromptContribution, PromptLayerIndex } from "../prompt/prompt-contribution.ts";
import type { ProjectRun } from "./project-run.ts";

export interface ProjectContributionStepInput {
  readonly userQuery: string;
  readonly scopeParams?: ScopeParams | undefined;
  /** What the prompt has already. */
  readonly promptContributions?: readonly PromptContribution[] | undefined;
  /** The documents that the user wants to be read in this conversation. */
  readonly includedViewIds?: readonly string[] | undefined;
}

export interface ProjectContributionStepContext extends Pick<ProjectRun, "vaultId"> {
  /** Of the run: it may be able to read what has no room here. */
  readonly hasTool: HasTool;
  /** Of all texts together, where the model has less room than they may take. */
  readonly mostTokens?: number;
}

export interface ProjectContributionStepOutput {
  readonly userQuery: string;
  readonly scopeParams: ScopeParams;
  readonly promptContributions: readonly PromptContribution[];
  readonly promptLayer?: PromptLayerIndex;
}

/** A project whose texts a run is to read. */
export interface OpenProject {
  readonly projects: ProjectService;
  readonly project: ProjectResponse;
  readonly vaultId: string;
  readonly projectId: number;
}

interface StepDescription {
  /** Failures begin with it. */
  readonly name: string;
  readonly texts: string;
  readonly resolution: string;
  readonly logger: ReturnType<typeof OTelLoggerFactory.getLogger>;
}

export function passThrough(input: ProjectContributionStepInput): ProjectContributionStepOutput {
  const { userQuery, scopeParams = {}, promptContributions = [] } = input;
  return { userQuery, scopeParams, promptContributions };
}

/** Nothing where there are no projects. A project that can't be found fails: its texts may hold what must not be done. */
export async function openProject(
  { scopeParams, vaultId }: ProjectRun,
  { name, texts, resolution, logger }: StepDescription,
): Promise<OpenProject | undefined> {
  const projectId = scopeParams?.projectId;
  if (!vaultId) {
    logger.error(`No vaultId in context — cannot resolve ${texts}`, { projectId });
    throw new Error(
      `${name}: projectId=${projectId} supplied but no vaultId in context; refusing to run without ${resolution}`,
    );
  }
  const projects = findService(ServiceTokens.ProjectSubsystem)?.getService();
  if (!projects) {
    logger.warn("ProjectSubsystem not registered in DI — passing through", { projectId });
    return undefined;
  }
  const { project } = await projects.getProjectById(vaultId, Number(projectId));
  if (!project) throw new Error(`${name}: project not found (vaultId=${vaultId}, projectId=${projectId})`);
  return { projects, project, vaultId, projectId: project._id };
}

/** Has the model read a document of the project from one of its paragraphs on. */
export async function findWayToReadOn(
  { projects, vaultId, projectId }: OpenProject,
  hasTool: HasTool,
  viewId?: string,
): Promise<(paragraph: number) => ReadsOn> {
  const { rootBlockId } = await projects.getDocumentRoot(vaultId, projectId, viewId);
  // The first block is that of the document itself.
  return (paragraph) =>
    readOnBy(hasTool, "vault.getDocument", `rootId ${rootBlockId}, offset ${paragraph + 1}`);
}
