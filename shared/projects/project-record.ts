import { z } from "zod";
import { ContentScopePreviewSchema } from "./scope-preview.ts";

/** Its `icon`, the `workspaceLayout` of its window, and whatever else was written. */
export const ProjectMetadataSchema = z.record(z.string(), z.unknown());

export const DEFAULT_PROJECT_ICON = "lucide:folder-kanban";

export const ProjectResponseSchema = z.object({
  _id: z.int(),
  guid: z.string(),
  name: z.string(),
  description: z.string().nullable(),
  status: z.enum(["active", "archived"]),
  /** Where the project keeps its own documents, as `embeddedDatastoreId`. */
  datastoreId: z.int(),
  embeddedDatastoreId: z.int(),
  embeddedDatastoreRole: z.literal("project-internal"),
  createdTime: z.number(),
  editedTime: z.number(),
  metadata: ProjectMetadataSchema.nullable(),
  datastoreName: z.string(),
  /** Only where one project was asked for. */
  memberCount: z.int().optional(),
  /** How many rules of each type a project has. Only in lists. */
  scopeCounts: z.object({ datasources: z.int(), datastores: z.int(), savedSearches: z.int() }).optional(),
  contentScope: ContentScopePreviewSchema.optional(),
});
export type ProjectResponse = z.infer<typeof ProjectResponseSchema>;

export const ProjectMemberTypeSchema = z.enum(["datastore", "block", "search"]);
export type ProjectMemberType = z.infer<typeof ProjectMemberTypeSchema>;

export const ProjectMemberResponseSchema = z.object({
  projectId: z.int(),
  memberType: z.string(),
  /** The row key of a datastore, the `source_uid` of a block, or the id of a search. */
  memberId: z.string(),
  addedAt: z.number(),
  metadata: ProjectMetadataSchema.nullable(),
  /** Missing where the member is gone. */
  displayName: z.string().optional(),
});
export type ProjectMemberResponse = z.infer<typeof ProjectMemberResponseSchema>;

const AgentModelSchema = z.object({
  provider: z.null(),
  model: z.string().nullable(),
  modelConfig: z.null(),
});

/** The model of a project's agent: as it was set, and with that of the default agent where none was. */
export const ProjectAgentConfigSchema = z.object({ explicit: AgentModelSchema, resolved: AgentModelSchema });
export type ProjectAgentConfig = z.infer<typeof ProjectAgentConfigSchema>;

/** An action that the agent may do again without asking. */
export const ToolAutonomyGrantSchema = z.object({
  toolId: z.string().min(1),
  sideEffectClass: z.enum(["write", "destructive"]),
});
export type ToolAutonomyGrant = z.infer<typeof ToolAutonomyGrantSchema>;

/** What is left out stays as it is. */
export const AgentConfigPatchSchema = z.object({
  /** Null stands for that of the default agent. */
  model: z.string().min(1).nullable().optional(),
  /** All of them: what is not in the list is taken back. */
  toolAutonomy: z.array(ToolAutonomyGrantSchema).nullable().optional(),
});
export type AgentConfigPatch = z.infer<typeof AgentConfigPatchSchema>;

export type Refusal = { readonly success: false; readonly error: string };
export type Outcome<Result = unknown> = ({ readonly success: true } & Result) | Refusal;
