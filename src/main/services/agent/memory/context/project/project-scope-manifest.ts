/*
 * Builds the text that lists for the model what its run may read. The resolver checks the ids,
 * loads the project, asks for a preview of its scope with a sample of the sources, reshapes that
 * into a manifest and has it rendered. If the run is narrowed further than the project, the
 * preview is asked for with those datastores, so the text describes the run and not the whole
 * project.
 */
import type { ScopeManifestPreview } from "../../../../../../../shared/projects/scope-preview.ts";
import { findService } from "../../../../../core/container/find-service.ts";
import { ServiceTokens } from "../../../../../core/container/service-tokens.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import type { DatastoreScope } from "../../../../../database/context/datastore-scope.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import type { PromptContribution } from "../prompt/prompt-contribution.ts";
import type { ProjectRun } from "./project-run.ts";
import {
  type ProjectScopeManifest,
  renderProjectScopeManifestText,
} from "./render-project-scope-manifest.ts";
import { toFramingContribution } from "./to-framing-contribution.ts";

interface ManifestRequest extends ProjectRun {
  /** What the run is narrowed to. */
  readonly datastoreScope?: DatastoreScope | undefined;
}

/**
 * Bounds the sources that are asked for by name, so a project with hundreds of them doesn't fill
 * the prompt. The counts in the preview tell the full size.
 */
const SAMPLE_LIMIT = 12;

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.project-scope-manifest");

/** Tells the model which sources its run may read. A failure costs the run only this text. */
export async function resolveProjectScopeManifestContribution({
  scopeParams,
  vaultId,
  datastoreScope,
}: ManifestRequest): Promise<PromptContribution | null> {
  const projectId = scopeParams?.projectId;
  if (!projectId || !vaultId) return null;
  const id = Number(projectId);
  // Stricter than a check for a finite number: "1.5" is refused here too.
  if (!Number.isInteger(id)) {
    logger.warn("Non-numeric projectId in scopeParams; skipping scope manifest", { projectId });
    return null;
  }
  const projects = findService(ServiceTokens.ProjectSubsystem)?.getService();
  if (!projects) return null;
  try {
    const { project } = await projects.getProjectById(vaultId, id);
    if (!project) return null;
    // Undefined datastoreIds mean that the run isn't narrowed, an empty list that it may read
    // nothing. Replacing one by the other would change what the model is told.
    const preview = await projects.getProjectScopeManifestPreview(
      vaultId,
      id,
      SAMPLE_LIMIT,
      datastoreScope?.datastoreIds,
    );
    const manifest = toManifest(project.name, preview, datastoreScope);
    return toFramingContribution(project, "scope-manifest", renderProjectScopeManifestText(manifest));
  } catch (error) {
    const details = { error: messageOf(error), vaultId, projectId };
    logger.warn("Failed to resolve project scope manifest; skipping contribution", details);
    return null;
  }
}

/**
 * Without a narrower scope the project itself is the authority and no lock is named.
 */
function toManifest(
  projectName: string,
  { resolvedCount, totalBlockCount, searchBlockCount, truncated, sample }: ScopeManifestPreview,
  datastoreScope: DatastoreScope | undefined,
): ProjectScopeManifest {
  return {
    projectName,
    authoritySource: datastoreScope?.source ?? "project",
    lockSource: datastoreScope?.lockSource,
    resolvedDatastoreCount: resolvedCount,
    totalBlockCount,
    searchBlockCount,
    truncated,
    sources: sample.map(({ datastoreId, datastoreName, datasourceName }) => ({
      datastoreId,
      datastoreName,
      datasourceName,
      aliases: findAliases(datastoreName, datasourceName),
    })),
  };
}

/** How else the user may call a source: by what it belongs to, or without the ending of its file. */
function findAliases(datastoreName: string, datasourceName: string | null): string[] {
  // For the datastore "plan.pdf" of the source "Mail.mbox" this gives "Mail.mbox", "Mail",
  // "plan.pdf" and "plan". An ending has one to five word characters, so "notes.markdown" stays as
  // it is.
  const names = [datasourceName ?? "", datastoreName].flatMap((name) => [
    name,
    name.replace(/\.\w{1,5}$/, ""),
  ]);
  // Drops repetitions, the empty name that stands in for a missing source, and the datastore's own
  // name, which is shown anyway. In the example "Mail.mbox", "Mail" and "plan" remain.
  return [...new Set(names)].filter((name) => name.trim() !== "" && name !== datastoreName);
}
