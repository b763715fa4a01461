/*
 * Declares which requests about projects can be made, tying each channel to the zod schema of its
 * request and, for part of them, to the form of its answer. It holds no behaviour: the entries are
 * gathered by a builder into one config, and the work behind a channel is done elsewhere. Schemas
 * and types come from the shared project modules, so a change to a request or an answer is made
 * there, while a new channel needs an entry here. Operations that can be refused mostly answer
 * with an `Outcome`, and reads mostly with the plain data.
 */
import { z } from "zod";
import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import type { CoveredEntries } from "../../../../shared/projects/covered-entries.ts";
import {
  CreateDocumentBlockRequestSchema,
  CreateDocumentViewRequestSchema,
  DocumentBlockSchema,
  type DocumentView,
  DocumentViewSchema,
  FindInDocumentsRequestSchema,
  type FoundDocument,
  type LatestDocument,
  ListLatestDocumentsRequestSchema,
  OfDocumentBlockSchema,
  OfDocumentSchema,
  OfDocumentViewSchema,
  RenameDocumentViewRequestSchema,
  ReplaceDocumentContentRequestSchema,
  UpdateDocumentBlockRequestSchema,
} from "../../../../shared/projects/project-documents.ts";
import {
  type Outcome,
  type ProjectResponse,
  ProjectResponseSchema,
} from "../../../../shared/projects/project-record.ts";
import {
  AddScopeRuleRequestSchema,
  ChangeScopeRequestSchema,
  CreateProjectRequestSchema,
  DeleteProjectRequestSchema,
  DetectScopeWideningRequestSchema,
  GetProjectRequestSchema,
  GetScopePreviewRequestSchema,
  ListProjectMembersRequestSchema,
  ListProjectsRequestSchema,
  ListScopeRulesRequestSchema,
  OfProjectSchema,
  OfScopeRuleSchema,
  ProjectMemberRequestSchema,
  UpdateAgentConfigRequestSchema,
  UpdateProjectRequestSchema,
  UpdateScopeRuleRequestSchema,
  UpdateWorkspaceLayoutRequestSchema,
} from "../../../../shared/projects/project-requests.ts";
import { ScopeRuleListingSchema, type ScopeSummary } from "../../../../shared/projects/scope-preview.ts";
import { DetectScopeWideningResponseSchema } from "../../../../shared/projects/scope-rule.ts";
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

/**
 * Built once, when the module is loaded. Answers are described in three degrees. LIST and GET have
 * real schemas that can check a value. `z.custom` without a check function accepts any value, so
 * for CREATE or DELETE the type binds only the compiler. ADD_MEMBER and others name no answer at
 * all. Turning a `z.custom` into a `z.object` therefore changes more than types: parsing would
 * start to reject values that do not fit, and by default drop keys that are not named, such as the
 * `agentId` that `handleCreateProject` puts beside the project.
 */
export const projectChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(ProjectIpcChannel.CREATE, {
      requestSchema: CreateProjectRequestSchema,
      responseSchema: z.custom<Outcome<{ project: ProjectResponse }>>(),
      description: "Create a project with documents and an agent of its own",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST, {
      requestSchema: ListProjectsRequestSchema,
      responseSchema: z.object({ projects: z.array(ProjectResponseSchema) }),
      description: "List the projects of a vault, the most recently edited first",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET, {
      requestSchema: GetProjectRequestSchema,
      responseSchema: z.object({ project: ProjectResponseSchema.nullable() }),
      description: "Get one project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE, {
      requestSchema: UpdateProjectRequestSchema,
      responseSchema: z.custom<Outcome<{ project: ProjectResponse }>>(),
      description: "Change a project's name, description or metadata",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE_WORKSPACE_LAYOUT, {
      requestSchema: UpdateWorkspaceLayoutRequestSchema,
      description: "Keep how a project's window is laid out",
    })
    .withDirectResponseChannel(ProjectIpcChannel.ARCHIVE, {
      requestSchema: OfProjectSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Put a project away",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UNARCHIVE, {
      requestSchema: OfProjectSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Take a project up again",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DELETE, {
      requestSchema: DeleteProjectRequestSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Delete a project with its documents and its agent",
    })
    .withDirectResponseChannel(ProjectIpcChannel.ADD_MEMBER, {
      requestSchema: ProjectMemberRequestSchema,
      description: "Add a member to a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.REMOVE_MEMBER, {
      requestSchema: ProjectMemberRequestSchema,
      description: "Remove a member from a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_MEMBERS, {
      requestSchema: ListProjectMembersRequestSchema,
      description: "List the members of a project with their names",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_SCOPE_RULES, {
      requestSchema: ListScopeRulesRequestSchema,
      responseSchema: ScopeRuleListingSchema,
      description: "List what decides about a project's scope, with some of what it covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.ADD_SCOPE_RULE, {
      requestSchema: AddScopeRuleRequestSchema,
      description: "Add a rule to a project's scope",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE_SCOPE_RULE, {
      requestSchema: UpdateScopeRuleRequestSchema,
      description: "Change the place or the metadata of a scope rule",
    })
    .withDirectResponseChannel(ProjectIpcChannel.REMOVE_SCOPE_RULE, {
      requestSchema: OfScopeRuleSchema,
      description: "Remove a rule from a project's scope",
    })
    .withDirectResponseChannel(ProjectIpcChannel.CHANGE_SCOPE, {
      requestSchema: ChangeScopeRequestSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Add and remove rules of a project's scope, all of them or none",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_SCOPE_SUMMARY, {
      requestSchema: OfProjectSchema,
      responseSchema: z.custom<Outcome<{ summary: ScopeSummary }>>(),
      description: "Count what a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_COVERED_ENTRIES, {
      requestSchema: OfProjectSchema,
      responseSchema: z.custom<Outcome<CoveredEntries>>(),
      description: "List what a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_SCOPE_PREVIEW, {
      requestSchema: GetScopePreviewRequestSchema,
      description: "Name some of the datastores that a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DETECT_SCOPE_WIDENING, {
      requestSchema: DetectScopeWideningRequestSchema,
      responseSchema: DetectScopeWideningResponseSchema,
      description: "Find the conversations that a rule would let read more",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_AGENT_CONFIG, {
      requestSchema: OfProjectSchema,
      description: "Get the model of a project's agent",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE_AGENT_CONFIG, {
      requestSchema: UpdateAgentConfigRequestSchema,
      description: "Change the model of a project's agent, or what it may do unasked",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_DOCUMENT_ROOT, {
      requestSchema: OfDocumentSchema,
      description: "Find the block that holds a document of a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_DOCUMENT_BLOCKS, {
      requestSchema: OfDocumentSchema,
      responseSchema: z.object({ blocks: z.array(DocumentBlockSchema) }),
      description: "Read a document of a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.CREATE_DOCUMENT_BLOCK, {
      requestSchema: CreateDocumentBlockRequestSchema,
      description: "Add a paragraph to a document",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE_DOCUMENT_BLOCK, {
      requestSchema: UpdateDocumentBlockRequestSchema,
      description: "Change a paragraph of the default document",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DELETE_DOCUMENT_BLOCK, {
      requestSchema: OfDocumentBlockSchema,
      description: "Delete a paragraph of the default document",
    })
    .withDirectResponseChannel(ProjectIpcChannel.REPLACE_DOCUMENT_CONTENT, {
      requestSchema: ReplaceDocumentContentRequestSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Save all that is written in a document",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_DOCUMENT_VIEWS, {
      requestSchema: OfProjectSchema,
      responseSchema: z.object({ views: z.array(DocumentViewSchema) }),
      description: "List the documents of a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.CREATE_DOCUMENT_VIEW, {
      requestSchema: CreateDocumentViewRequestSchema,
      responseSchema: z.custom<Outcome<{ view: DocumentView }>>(),
      description: "Add a document to a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.RENAME_DOCUMENT_VIEW, {
      requestSchema: RenameDocumentViewRequestSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Give a document another name",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DELETE_DOCUMENT_VIEW, {
      requestSchema: OfDocumentViewSchema,
      responseSchema: z.custom<Outcome>(),
      description: "Delete a document with all that is written in it",
    })
    .withDirectResponseChannel(ProjectIpcChannel.FIND_IN_DOCUMENTS, {
      requestSchema: FindInDocumentsRequestSchema,
      responseSchema: z.custom<{ documents: readonly FoundDocument[] }>(),
      description: "Find what is written in the projects of a vault",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_LATEST_DOCUMENTS, {
      requestSchema: ListLatestDocumentsRequestSchema,
      responseSchema: z.custom<{ documents: readonly LatestDocument[] }>(),
      description: "List the documents of a vault's projects, the one written in last first",
    }),
);
