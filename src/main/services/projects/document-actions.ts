import { z } from "zod";
import type { ApprovalText } from "../../../../shared/actions/approval-payload.ts";
import {
  CreateDocumentBlockRequestSchema,
  DocumentBlockSchema,
  DocumentRootRefSchema,
  OfDocumentBlockSchema,
  OfDocumentSchema,
  ReplaceDocumentContentRequestSchema,
  UpdateDocumentBlockRequestSchema,
} from "../../../../shared/projects/project-documents.ts";
import type { OfProject } from "../../../../shared/projects/project-requests.ts";
import type { ActionDefinition } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { summarizeInput } from "../action-registry/summarize-input.ts";
import type { DocumentHandlers } from "./document-handlers.ts";
import { mayReach, OutcomeSchema, PROJECT_CHANGE, PROJECT_READ } from "./project-action-presets.ts";
import type { ProjectService } from "./project-service.ts";

const NOT_FOUND = { success: false, error: "Project datastore not found" } as const;
const BlockOutcomeSchema = OutcomeSchema.extend({ block: DocumentBlockSchema.optional() });

/** What agents, AI programs outside and the window can do with the documents of projects. */
export function createDocumentActions(
  service: ProjectService,
  handlers: DocumentHandlers,
): ActionDefinition[] {
  return [
    defineAction({
      ...PROJECT_READ,
      id: "project.getDocumentRoot",
      name: "Get Document Root",
      description: "Find the block that holds a document of a project",
      inputSchema: OfDocumentSchema,
      outputSchema: DocumentRootRefSchema,
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation))
          ? handlers.handleGetDocumentRoot(input)
          : { rootUid: null, rootBlockId: null, datastoreId: null },
    }),
    defineAction({
      ...PROJECT_READ,
      id: "project.listDocumentBlocks",
      name: "Read Document",
      description: "Read a document of a project, paragraph by paragraph",
      inputSchema: OfDocumentSchema,
      outputSchema: z.object({ blocks: z.array(DocumentBlockSchema) }),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation))
          ? handlers.handleListDocumentBlocks(input)
          : { blocks: [] },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.createDocumentBlock",
      name: "Add Paragraph",
      description: "Add a paragraph at the end of a document of a project",
      inputSchema: CreateDocumentBlockRequestSchema,
      outputSchema: BlockOutcomeSchema,
      buildApprovalPayload: (input) => describe("Add Paragraph", input),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation)) ? handlers.handleCreateDocumentBlock(input) : NOT_FOUND,
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.updateDocumentBlock",
      name: "Change Paragraph",
      description: "Replace the text of a paragraph in a project's default document",
      inputSchema: UpdateDocumentBlockRequestSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input) => describe("Change Paragraph", input),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation)) ? handlers.handleUpdateDocumentBlock(input) : NOT_FOUND,
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.deleteDocumentBlock",
      name: "Delete Paragraph",
      description: "Delete a paragraph from a project's default document",
      inputSchema: OfDocumentBlockSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input) => describe("Delete Paragraph", input),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation)) ? handlers.handleDeleteDocumentBlock(input) : NOT_FOUND,
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.replaceDocumentContent",
      name: "Rewrite Document",
      description: "Replace all that is written in a document of a project",
      inputSchema: ReplaceDocumentContentRequestSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input) => describe("Rewrite Document", input),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation))
          ? handlers.handleReplaceDocumentContent(input)
          : NOT_FOUND,
    }),
  ];

  async function describe(
    action: string,
    { vaultId, projectId, sourceUid, ...input }: OfProject & { readonly sourceUid?: string },
  ): Promise<ApprovalText> {
    const { project } = await service.getProjectById(vaultId, projectId);
    const { blocks } = sourceUid
      ? await handlers.handleListDocumentBlocks({ vaultId, projectId })
      : { blocks: [] };
    const present = blocks.find((block) => block.sourceUid === sourceUid);
    const inputSummary = summarizeInput({ ...(present && { presentText: present.content }), ...input });
    return { action, affects: project?.name, inputSummary };
  }
}
