/*
 * Turns the extra documents chosen for a conversation into user-tier contributions, one for each
 * document that has text. The documents go one after the other through a single TextAllowance, so
 * what an early one uses is gone for those after it. Each is read as paragraphs and joined,
 * measured, cut and escaped, and the index of the paragraph where the cut falls tells where
 * reading can go on. Without a project or without chosen views the input passes through.
 */
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../../../libs/message-of.ts";
import { tellPart } from "../../../../vault-query/reading/tell-part.ts";
import { escapeXmlText } from "../../../agents/escape-xml-text.ts";
import { PROJECT_TEXT_BOUNDS } from "../../../agents/project-text-bounds.ts";
import type { PromptContribution, PromptLayerEntry } from "../prompt/prompt-contribution.ts";
import {
  findWayToReadOn,
  type OpenProject,
  openProject,
  type ProjectContributionStepContext,
  type ProjectContributionStepInput,
  type ProjectContributionStepOutput,
  passThrough,
} from "./project-texts-step.ts";
import { TextAllowance } from "./text-allowance.ts";

/** Beyond the number of paragraphs of any document. */
export const ADDITIONAL_DOCUMENT_PRIORITY_BASE = 1_000_000_000;

const BETWEEN_PARAGRAPHS = "\n\n";

const logger = OTelLoggerFactory.getLogger(
  "kestrune.services.agent.memory.context.project-additional-documents",
);

/**
 * Handed to openProject, and its name also opens the error of a failed read.
 */
const STEP = {
  name: "resolve-project-additional-documents",
  texts: "project additional documents",
  resolution: "document resolution",
  logger,
};

/** Adds the project's documents that the user wants to be read in this conversation, and tells of those without room. */
export const resolveProjectAdditionalDocumentsStep = {
  async execute(
    input: ProjectContributionStepInput,
    { vaultId, hasTool, mostTokens }: ProjectContributionStepContext,
  ): Promise<ProjectContributionStepOutput> {
    const unchanged = passThrough(input);
    const { scopeParams, includedViewIds = [] } = input;
    if (!scopeParams?.projectId || includedViewIds.length === 0) return unchanged;
    const opened = await openProject({ vaultId, scopeParams }, STEP);
    if (!opened) return unchanged;

    const { project, projectId } = opened;
    const allowance = new TextAllowance(
      PROJECT_TEXT_BOUNDS.additionalDocument,
      PROJECT_TEXT_BOUNDS.allAdditionalDocuments,
      mostTokens,
    );
    const contributions: PromptContribution[] = [];
    const contributionsById: Record<string, PromptLayerEntry> = {};
    // Runs in sequence, since take() changes the allowance: the order of includedViewIds decides
    // which documents get the room.
    for (const [position, documentViewId] of includedViewIds.entries()) {
      const paragraphs = await readParagraphs(opened, documentViewId);
      const document = paragraphs.filter(Boolean).join(BETWEEN_PARAGRAPHS);
      // Comes before take(), so a blank document uses no room and gets no contribution. Its
      // position stays unused, which leaves a harmless gap in the priorities.
      if (document.trim() === "") continue;
      const { most, truncationReason } = allowance.take(document);
      const readOnAt = await findWayToReadOn(opened, hasTool, documentViewId);
      // Looks in the unfiltered paragraphs, so that the index still counts the document's empty
      // blocks.
      const readsOn = readOnAt(findParagraphAt(paragraphs, most));
      const id = `project.${project.guid}.document.${documentViewId}`;
      // Escaping comes after the cut, so the bounds apply to the text as written and no escape
      // sequence is cut in two.
      contributions.push({
        id,
        tier: "user",
        priority: ADDITIONAL_DOCUMENT_PRIORITY_BASE + position,
        mutableBy: "user",
        source: "project-additional-document-block",
        content: escapeXmlText(tellPart(document, { most, readsOn })),
      });
      // Recorded for uncut documents too, under the contribution's own id, by which describePrompt
      // looks it up.
      contributionsById[id] = { documentViewId, ...(truncationReason && { truncationReason }) };
    }
    // A cut for lack of tokens sets this too, so the running total can be below the cap.
    if (allowance.isSpent) {
      const { used: runningTotal, total: cap } = allowance;
      logger.warn("Project additional documents total char cap reached", { projectId, runningTotal, cap });
    }
    logger.info("Project additional documents resolved", {
      projectId,
      projectGuid: project.guid,
      includedViewCount: includedViewIds.length,
      emittedContributionCount: contributions.length,
    });
    return {
      ...unchanged,
      promptContributions: [...unchanged.promptContributions, ...contributions],
      promptLayer: { contributionsById },
    };
  },
};

async function readParagraphs(
  { projects, vaultId, projectId }: OpenProject,
  viewId: string,
): Promise<readonly string[]> {
  try {
    const { blocks } = await projects.listDocumentBlocks(vaultId, projectId, viewId);
    // An empty markdown falls back to the content. Empty strings stay in the list to keep the
    // indexes equal to those of the blocks.
    return blocks.map(({ markdown, content }) => markdown || content);
  } catch (error) {
    const message = messageOf(error);
    logger.error("Failed to read additional document blocks", { projectId, viewId, error: message });
    // One unreadable document fails the whole step, rather than being left out unnoticed.
    throw new Error(
      `${STEP.name}: failed to read document view ${viewId} (vaultId=${vaultId}, projectId=${projectId}): ${message}`,
      { cause: error },
    );
  }
}

/** The paragraph that has the character at this place of the document. */
function findParagraphAt(paragraphs: readonly string[], place: number): number {
  // Counts as the joined document does: empty paragraphs add nothing, and a separator belongs to
  // the paragraph before it. For "abc", "" and "de", place 4 gives index 0, while place 5 gives
  // index 2, since the ends are 5, 5 and 9.
  let end = 0;
  return paragraphs.findIndex((paragraph) => {
    if (paragraph) end += paragraph.length + BETWEEN_PARAGRAPHS.length;
    return end > place;
  });
}
