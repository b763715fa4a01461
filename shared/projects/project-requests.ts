/*
 * Describes, as zod schemas with types inferred from them, what a caller must send to list,
 * create, change or delete a project and to work with its members, scope rules and agent. Nearly
 * all grow by `extend` from one base that names the vault, and mostly from a second that adds the
 * project. The extending runs while the module loads, so a base has to stand above what is built
 * on it. A field added to a base becomes part of every request below it.
 */
import { z } from "zod";
import { AgentConfigPatchSchema, ProjectMemberTypeSchema, ProjectMetadataSchema } from "./project-record.ts";
import { ProposedScopeRuleSchema, ScopeRuleChangesSchema, ScopeRuleFilterSchema } from "./scope-rule.ts";

const OfVaultSchema = z.object({ vaultId: z.string().min(1) });

/**
 * Asks for one character that isn't blank, but trims nothing: "  " is refused, while " a " passes
 * with its blanks.
 */
const NameSchema = z.string().regex(/\S/, "A project needs a name");

export const OfProjectSchema = OfVaultSchema.extend({ projectId: z.int() });
export type OfProject = z.infer<typeof OfProjectSchema>;

export const CreateProjectRequestSchema = OfVaultSchema.extend({
  name: NameSchema,
  description: z.string().optional(),
  icon: z.string().optional(),
});
export type CreateProjectRequest = z.infer<typeof CreateProjectRequestSchema>;

export const ListProjectsRequestSchema = OfVaultSchema.extend({
  /** "active" unless it is given. */
  status: z.enum(["active", "archived", "all"]).optional(),
  includeContentScopePreview: z.boolean().optional(),
  contentScopeSampleLimit: z.int().optional(),
});
export type ListProjectsRequest = z.infer<typeof ListProjectsRequestSchema>;

/** By one of its two ids. */
export const GetProjectRequestSchema = z.union([OfProjectSchema, OfVaultSchema.extend({ guid: z.string() })]);

/**
 * A missing `description` and one that is null both pass and stay distinct after parsing. `name`
 * may be missing, but not null or blank.
 */
export const UpdateProjectRequestSchema = OfProjectSchema.extend({
  name: NameSchema.optional(),
  description: z.string().nullable().optional(),
  /** Replaces all that is there. */
  metadata: ProjectMetadataSchema.nullable().optional(),
});
export type UpdateProjectRequest = z.infer<typeof UpdateProjectRequestSchema>;

export const UpdateWorkspaceLayoutRequestSchema = OfProjectSchema.extend({
  layout: z.record(z.string(), z.unknown()),
});

/**
 * Parsing only makes sure that there is a string, even an empty one. Comparing it with the
 * project's name is left to whoever handles the request.
 */
export const DeleteProjectRequestSchema = OfProjectSchema.extend({
  /** The project's name, as it is now. */
  confirmationName: z.string(),
});
export type DeleteProjectRequest = z.infer<typeof DeleteProjectRequestSchema>;

/**
 * Ids are strings for all member types and nothing is converted: a datastore with the row key 12
 * is sent as "12".
 */
export const ProjectMemberRequestSchema = OfProjectSchema.extend({
  memberType: ProjectMemberTypeSchema,
  memberId: z.string().min(1),
  metadata: ProjectMetadataSchema.optional(),
});
export type ProjectMemberRequest = z.infer<typeof ProjectMemberRequestSchema>;

export const ListProjectMembersRequestSchema = OfProjectSchema.extend({
  memberType: ProjectMemberTypeSchema.optional(),
});

export const ListScopeRulesRequestSchema = OfProjectSchema.extend({
  ...ScopeRuleFilterSchema.shape,
  sampleLimit: z.int().optional(),
});
export type ListScopeRulesRequest = z.infer<typeof ListScopeRulesRequestSchema>;

export const ScopeRuleProposalRequestSchema = OfProjectSchema.extend(ProposedScopeRuleSchema.shape);

export const DetectScopeWideningRequestSchema = ScopeRuleProposalRequestSchema.extend({
  /** Rules that would go at the same time. */
  withoutRuleIds: z.array(z.int()).optional(),
});
export type DetectScopeWideningRequest = z.infer<typeof DetectScopeWideningRequestSchema>;

export const AddScopeRuleRequestSchema = ScopeRuleProposalRequestSchema.extend({
  /** Any text says that the user has agreed to what the rule lets conversations read. */
  confirmationToken: z.string().optional(),
});
export type AddScopeRuleRequest = z.infer<typeof AddScopeRuleRequestSchema>;

/**
 * Both lists are required, though either may be empty: `added: []` with `removedRuleIds: [4]` only
 * removes. One token covers the whole change.
 */
export const ChangeScopeRequestSchema = OfProjectSchema.extend({
  added: z.array(ProposedScopeRuleSchema),
  removedRuleIds: z.array(z.int()),
  /** As for a single rule. */
  confirmationToken: z.string().optional(),
});
export type ChangeScopeRequest = z.infer<typeof ChangeScopeRequestSchema>;

export const OfScopeRuleSchema = OfProjectSchema.extend({ ruleId: z.int() });
export type OfScopeRule = z.infer<typeof OfScopeRuleSchema>;

/**
 * Takes over just `priority` and `metadata`. Zod drops unknown keys silently, so an `action` sent
 * along vanishes without an error.
 */
export const UpdateScopeRuleRequestSchema = OfScopeRuleSchema.extend(ScopeRuleChangesSchema.shape);
export type UpdateScopeRuleRequest = z.infer<typeof UpdateScopeRuleRequestSchema>;

export const GetScopePreviewRequestSchema = OfProjectSchema.extend({ sampleLimit: z.int().optional() });

export const UpdateAgentConfigRequestSchema = OfProjectSchema.extend({ patch: AgentConfigPatchSchema });
export type UpdateAgentConfigRequest = z.infer<typeof UpdateAgentConfigRequestSchema>;
