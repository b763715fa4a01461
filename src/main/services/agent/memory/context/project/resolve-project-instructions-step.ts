import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { isInstruction } from "../../../../projects/documents/is-instruction.ts";
import { escapeXmlText } from "../../../agents/escape-xml-text.ts";
import { PROJECT_TEXT_BOUNDS } from "../../../agents/project-text-bounds.ts";
import type { PromptContribution, PromptLayerEntry } from "../prompt/prompt-contribution.ts";
import type { ProjectRun } from "./project-run.ts";
import {
  openProject,
  type ProjectContributionStepInput,
  type ProjectContributionStepOutput,
  passThrough,
} from "./project-texts-step.ts";
import { TextAllowance } from "./text-allowance.ts";

const logger = OTelLoggerFactory.getLogger("kestrune.services.agent.memory.context.project-instructions");

const STEP = {
  name: "resolve-project-instructions",
  texts: "project instructions",
  resolution: "instructions resolution",
  logger,
};

/** Adds what the user has written down in the project's document for its assistant to follow. */
export const resolveProjectInstructionsStep = {
  async execute(
    input: ProjectContributionStepInput,
    { vaultId }: Pick<ProjectRun, "vaultId">,
  ): Promise<ProjectContributionStepOutput> {
    const unchanged = passThrough(input);
    if (!input.scopeParams?.projectId) return unchanged;
    const opened = await openProject({ vaultId, scopeParams: input.scopeParams }, STEP);
    if (!opened) return unchanged;
    const { projects, project, projectId } = opened;
    const { blocks } = await projects.listDocumentBlocks(opened.vaultId, projectId);
    const notes = blocks.filter(({ metadata }) => isInstruction(metadata));

    const allowance = new TextAllowance(
      PROJECT_TEXT_BOUNDS.instructionNote,
      PROJECT_TEXT_BOUNDS.allInstructionNotes,
    );
    const contributions: PromptContribution[] = [];
    const contributionsById: Record<string, PromptLayerEntry> = {};
    for (const { markdown, sequence, sourceUid } of notes) {
      if (markdown.trim() === "") continue;
      const allowed = allowance.take(markdown);
      if (!allowed) break;
      const { text, truncationReason } = allowed;
      const id = `project.${project.guid}.instructions.${sourceUid}`;
      contributions.push({
        id,
        tier: "developer",
        priority: sequence,
        mutableBy: "developer",
        source: "project-instructions-document",
        content: escapeXmlText(text),
      });
      if (truncationReason) contributionsById[id] = { truncationReason };
    }
    if (allowance.isSpent) {
      const { used: runningTotal, total: cap } = allowance;
      logger.warn("Project instruction total char cap reached", { projectId, runningTotal, cap });
    }
    logger.info("Project instructions resolved", {
      projectId,
      projectGuid: project.guid,
      candidateBlockCount: notes.length,
      emittedContributionCount: contributions.length,
    });
    return {
      ...unchanged,
      promptContributions: [...unchanged.promptContributions, ...contributions],
      ...(Object.keys(contributionsById).length > 0 && { promptLayer: { contributionsById } }),
    };
  },
};
