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
import { type OfProject, OfProjectSchema } from "../../../../shared/projects/project-requests.ts";
import { parseProjectAgentId } from "../../database/context/project-agent-id.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { actsForAnAgent } from "../action-registry/gates/acts-for-an-agent.ts";
import { summarizeInput } from "../action-registry/summarize-input.ts";
import { unescapeSourceText } from "../vault-query/projections/unescape-source-text.ts";
import { projectDocumentBlocks } from "../vault-query/tool-results/project-document-blocks.ts";
import type { DocumentHandlers } from "./document-handlers.ts";
import {
  findOwnProject,
  mayReach,
  OutcomeSchema,
  PROJECT_CHANGE,
  PROJECT_READ,
  requireReach,
} from "./project-action-presets.ts";
import type { ProjectService } from "./project-service.ts";

const NOT_FOUND = { success: false, error: "Project datastore not found" } as const;
const BlockOutcomeSchema = OutcomeSchema.extend({ block: DocumentBlockSchema.optional() });

/** A project's own agent needn't name it, and can't name another one. */
const ofCaller = <Shape extends typeof OfProjectSchema.shape>(schema: z.ZodObject<Shape>) =>
  schema.extend({
    projectId: OfProjectSchema.shape.projectId.optional().describe("That of the caller, if it works for one"),
  });

const NO_PROJECT = 0;

function inOwnProject<Input extends { readonly vaultId: string; readonly projectId?: number | undefined }>(
  input: Input,
  invocation: ActionInvocationContext,
): Input & OfProject {
  const isBound = parseProjectAgentId(invocation.ctx.actorId) !== undefined;
  const projectId = isBound ? findOwnProject(input, invocation) : input.projectId;
  return { ...input, projectId: projectId ?? NO_PROJECT };
}

interface WrittenText {
  readonly content?: string | undefined;
  readonly markdown?: string | undefined;
}

/** What is to be written, and where. A model copies the entities with which it has read a paragraph. */
function toChange<
  Input extends WrittenText & {
    readonly vaultId: string;
    readonly projectId?: number | undefined;
    readonly rows?: readonly WrittenText[];
  },
>(input: Input, invocation: ActionInvocationContext): Input & OfProject {
  const change = inOwnProject(input, invocation);
  if (!actsForAnAgent(invocation.ctx.type, invocation.surface)) return change;
  return { ...withMeantSigns(change), ...(change.rows && { rows: change.rows.map(withMeantSigns) }) };
}

function withMeantSigns<Text extends WrittenText>(text: Text): Text {
  const { content, markdown } = text;
  return {
    ...text,
    ...(content !== undefined && { content: unescapeSourceText(content) }),
    ...(markdown !== undefined && { markdown: unescapeSourceText(markdown) }),
  };
}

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
      dataScope: undefined,
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation))
          ? handlers.handleGetDocumentRoot(input)
          : { rootUid: null, rootBlockId: null, datastoreId: null },
    }),
    defineAction({
      ...PROJECT_READ,
      dataScope: { kind: "custom" },
      id: "project.listDocumentBlocks",
      name: "Read Document",
      description: "Read a document of a project, paragraph by paragraph",
      isQuery: true,
      inputSchema: ofCaller(OfDocumentSchema),
      outputSchema: z.object({ blocks: z.array(DocumentBlockSchema) }),
      forModels: { project: projectDocumentBlocks },
      execute: async (request, invocation) => {
        const input = inOwnProject(request, invocation);
        return (await mayReach(service, input, invocation))
          ? handlers.handleListDocumentBlocks(input)
          : { blocks: [] };
      },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.createDocumentBlock",
      name: "Add Paragraph",
      description: "Add a paragraph at the end of a document of a project",
      forPeople: { deed: "Text added" },
      inputSchema: ofCaller(CreateDocumentBlockRequestSchema),
      outputSchema: BlockOutcomeSchema,
      buildApprovalPayload: (input, invocation) =>
        describe("Add Paragraph", toChange(input, invocation), invocation),
      execute: async (request, invocation) => {
        const input = toChange(request, invocation);
        return (await mayReach(service, input, invocation))
          ? handlers.handleCreateDocumentBlock(input)
          : NOT_FOUND;
      },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.updateDocumentBlock",
      name: "Change Paragraph",
      description: "Replace the text of a paragraph in a project's default document",
      forPeople: { deed: "Text changed" },
      inputSchema: ofCaller(UpdateDocumentBlockRequestSchema),
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input, invocation) =>
        describe("Change Paragraph", toChange(input, invocation), invocation),
      execute: async (request, invocation) => {
        const input = toChange(request, invocation);
        return (await mayReach(service, input, invocation))
          ? handlers.handleUpdateDocumentBlock(input)
          : NOT_FOUND;
      },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.deleteDocumentBlock",
      name: "Delete Paragraph",
      description: "Delete a paragraph from a project's default document",
      forPeople: { deed: "Text deleted" },
      inputSchema: OfDocumentBlockSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input, invocation) => describe("Delete Paragraph", input, invocation),
      execute: async (input, invocation) =>
        (await mayReach(service, input, invocation)) ? handlers.handleDeleteDocumentBlock(input) : NOT_FOUND,
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.replaceDocumentContent",
      name: "Rewrite Document",
      description: "Replace all that is written in a document of a project",
      forPeople: { deed: "Document rewritten" },
      inputSchema: ofCaller(ReplaceDocumentContentRequestSchema),
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input, invocation) =>
        describe("Rewrite Document", toChange(input, invocation), invocation),
      execute: async (request, invocation) => {
        const input = toChange(request, invocation);
        return (await mayReach(service, input, invocation))
          ? handlers.handleReplaceDocumentContent(input)
          : NOT_FOUND;
      },
    }),
  ];

  async function describe(
    action: string,
    { vaultId, projectId, sourceUid, ...input }: OfProject & { readonly sourceUid?: string },
    invocation: ActionInvocationContext,
  ): Promise<ApprovalText> {
    await requireReach(service, { vaultId, projectId }, invocation);
    const { project } = await service.getProjectById(vaultId, projectId);
    const { blocks } = sourceUid
      ? await handlers.handleListDocumentBlocks({ vaultId, projectId })
      : { blocks: [] };
    const present = blocks.find((block) => block.sourceUid === sourceUid);
    const inputSummary = summarizeInput({ ...(present && { presentText: present.content }), ...input });
    return { action, affects: project?.name, inputSummary };
  }
}
