import { ProjectIpcChannel } from "../../../../shared/channels/projects.ts";
import {
  CreateDocumentBlockRequestSchema,
  CreateDocumentViewRequestSchema,
  FindInDocumentsRequestSchema,
  ListLatestDocumentsRequestSchema,
  OfDocumentBlockSchema,
  OfDocumentSchema,
  OfDocumentViewSchema,
  RenameDocumentViewRequestSchema,
  ReplaceDocumentContentRequestSchema,
  UpdateDocumentBlockRequestSchema,
} from "../../../../shared/projects/project-documents.ts";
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
import { buildChannelConfig } from "../../interfaces/SubSystem/channel-config/build-channel-config.ts";

export const projectChannelConfig = buildChannelConfig((channels) =>
  channels
    .withDirectResponseChannel(ProjectIpcChannel.CREATE, {
      requestSchema: CreateProjectRequestSchema,
      description: "Create a project with documents and an agent of its own",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST, {
      requestSchema: ListProjectsRequestSchema,
      description: "List the projects of a vault, the most recently edited first",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET, {
      requestSchema: GetProjectRequestSchema,
      description: "Get one project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE, {
      requestSchema: UpdateProjectRequestSchema,
      description: "Change a project's name, description or metadata",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UPDATE_WORKSPACE_LAYOUT, {
      requestSchema: UpdateWorkspaceLayoutRequestSchema,
      description: "Keep how a project's window is laid out",
    })
    .withDirectResponseChannel(ProjectIpcChannel.ARCHIVE, {
      requestSchema: OfProjectSchema,
      description: "Put a project away",
    })
    .withDirectResponseChannel(ProjectIpcChannel.UNARCHIVE, {
      requestSchema: OfProjectSchema,
      description: "Take a project up again",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DELETE, {
      requestSchema: DeleteProjectRequestSchema,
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
      description: "Add and remove rules of a project's scope, all of them or none",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_SCOPE_SUMMARY, {
      requestSchema: OfProjectSchema,
      description: "Count what a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_COVERED_ENTRIES, {
      requestSchema: OfProjectSchema,
      description: "List what a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.GET_SCOPE_PREVIEW, {
      requestSchema: GetScopePreviewRequestSchema,
      description: "Name some of the datastores that a project covers",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DETECT_SCOPE_WIDENING, {
      requestSchema: DetectScopeWideningRequestSchema,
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
      description: "Save all that is written in a document",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_DOCUMENT_VIEWS, {
      requestSchema: OfProjectSchema,
      description: "List the documents of a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.CREATE_DOCUMENT_VIEW, {
      requestSchema: CreateDocumentViewRequestSchema,
      description: "Add a document to a project",
    })
    .withDirectResponseChannel(ProjectIpcChannel.RENAME_DOCUMENT_VIEW, {
      requestSchema: RenameDocumentViewRequestSchema,
      description: "Give a document another name",
    })
    .withDirectResponseChannel(ProjectIpcChannel.DELETE_DOCUMENT_VIEW, {
      requestSchema: OfDocumentViewSchema,
      description: "Delete a document with all that is written in it",
    })
    .withDirectResponseChannel(ProjectIpcChannel.FIND_IN_DOCUMENTS, {
      requestSchema: FindInDocumentsRequestSchema,
      description: "Find what is written in the projects of a vault",
    })
    .withDirectResponseChannel(ProjectIpcChannel.LIST_LATEST_DOCUMENTS, {
      requestSchema: ListLatestDocumentsRequestSchema,
      description: "List the documents of a vault's projects, the one written in last first",
    }),
);
