/*
 * Picks the instruction blocks out of a project's document and makes a developer-tier contribution
 * of each, with the block's sequence as its priority. All share one TextAllowance in document
 * order, so the later notes are the ones that lose out. A note that gets no room at all isn't
 * added by itself: its title goes into one closing contribution that names those left out. Without
 * a project the input passes through.
 */
import { isInstruction } from "../../../../../../../shared/projects/is-instruction.ts";
import type { DocumentBlock } from "../../../../../../../shared/projects/project-documents.ts";
import { OTelLoggerFactory } from "../../../../../core/logging/otel-logger-factory.ts";
import { tellPart } from "../../../../vault-query/reading/tell-part.ts";
import { titleOf } from "../../../../vault-query/shorten-content.ts";
import { escapeXmlText } from "../../../agents/escape-xml-text.ts";
import { PROJECT_TEXT_BOUNDS } from "../../../agents/project-text-bounds.ts";
import type {
  PromptContribution,
  PromptLayerEntry,
  TruncationReason,
} from "../prompt/prompt-contribution.ts";
import {
  findWayToReadOn,
  openProject,
  type ProjectContributionStepContext,
  type ProjectContributionStepInput,
  type ProjectContributionStepOutput,
  passThrough,
} from "./project-texts-step.ts";
import { TextAllowance } from "./text-allowance.ts";

/** Of the instructions for which there is no room. */
const MOST_NAMED = 50;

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
    { vaultId, hasTool }: ProjectContributionStepContext,
  ): Promise<ProjectContributionStepOutput> {
    const unchanged = passThrough(input);
    if (!input.scopeParams?.projectId) return unchanged;
    const opened = await openProject({ vaultId, scopeParams: input.scopeParams }, STEP);
    if (!opened) return unchanged;
    const { projects, project, projectId } = opened;
    // Reads without a view id, unlike the step for additional documents. A failure here isn't
    // caught, so it ends the step.
    const { blocks } = await projects.listDocumentBlocks(opened.vaultId, projectId);
    const notes = blocks.filter(({ metadata }) => isInstruction(metadata));

    // Has no token limit, so characters alone decide. With 6 per note and 10 in total, notes of 6,
    // 6 and 3 characters get 6, 4 and 0: the second is cut by the total, and the third is only
    // named.
    const allowance = new TextAllowance(
      PROJECT_TEXT_BOUNDS.instructionNote,
      PROJECT_TEXT_BOUNDS.allInstructionNotes,
    );
    const readOnAt = await findWayToReadOn(opened, hasTool);
    const contributions: PromptContribution[] = [];
    const contributionsById: Record<string, PromptLayerEntry> = {};
    // The key must be unique within the project, since it completes the id under which a
    // truncation is recorded.
    const add = (key: string, sequence: number, text: string, truncationReason?: TruncationReason) => {
      const id = `project.${project.guid}.instructions.${key}`;
      contributions.push({
        id,
        tier: "developer",
        priority: sequence,
        mutableBy: "developer",
        source: "project-instructions-document",
        content: escapeXmlText(text),
      });
      // Only cut notes get an entry, so the record can stay empty; the result then has no
      // promptLayer.
      if (truncationReason) contributionsById[id] = { truncationReason };
    };
    const withoutRoom: DocumentBlock[] = [];
    for (const note of notes) {
      const { markdown, sequence, sourceUid } = note;
      // Skipped before take(), so that a blank note neither uses room nor gets named.
      if (markdown.trim() === "") continue;
      const { most, truncationReason } = allowance.take(markdown);
      // The index counts all blocks of the document, not just the instructions among them.
      const readsOn = readOnAt(blocks.indexOf(note));
      if (most === 0) withoutRoom.push(note);
      else add(sourceUid, sequence, tellPart(markdown, { most, readsOn }), truncationReason);
    }
    const [first] = withoutRoom;
    if (first) {
      // Given a list, so the limit counts titles and not characters. The way to read on starts at
      // the first note that got no room.
      const names = tellPart(
        withoutRoom.map(({ markdown }) => titleOf(markdown)),
        { most: MOST_NAMED, goesOn: true, readsOn: readOnAt(blocks.indexOf(first)) },
      );
      // A note without room came from notes, so there is a last one. This text shares its priority
      // and is pushed after it, and the stable sort in compose keeps it behind.
      add("without-room", notes.at(-1)!.sequence, names.join("\n"), "total-char-cap-truncation");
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
