import { z } from "zod";
import type { ApprovalFact, ApprovalText } from "../../../../shared/actions/approval-payload.ts";
import { MCP_DESTRUCTIVE_PRESET } from "../../../../shared/actions/capability-presets.ts";
import { ProjectResponseSchema } from "../../../../shared/projects/project-record.ts";
import {
  type AddScopeRuleRequest,
  AddScopeRuleRequestSchema,
  CreateProjectRequestSchema,
  DeleteProjectRequestSchema,
  ListProjectsRequestSchema,
  ListScopeRulesRequestSchema,
  OfProjectSchema,
} from "../../../../shared/projects/project-requests.ts";
import {
  ScopeManifestPreviewSchema,
  ScopeRuleListingSchema,
} from "../../../../shared/projects/scope-preview.ts";
import { ScopeRuleResponseSchema } from "../../../../shared/projects/scope-rule.ts";
import type { ActionDefinition, ActionInvocationContext } from "../action-registry/action-definition.ts";
import { defineAction } from "../action-registry/define-action.ts";
import { evaluateActorTypeGate } from "../action-registry/gates/evaluate-actor-type-gate.ts";
import { thereIsNo } from "../action-registry/there-is-no.ts";
import { readingScopeOf } from "../reading-scope/reading-scope.ts";
import { listForModels } from "../vault-query/tool-results/list-for-models.ts";
import {
  findOwnProject,
  mayEnter,
  OutcomeSchema,
  PROJECT_CHANGE,
  PROJECT_READ,
  REFUSED,
  requireReach,
} from "./project-action-presets.ts";
import type { ProjectHandlers } from "./project-handlers.ts";
import type { ProjectService } from "./project-service.ts";
import { EMPTY_PREVIEW } from "./scope/project-scopes.ts";

/** What agents, AI programs outside and the window can do with projects. Agents change nothing without a person. */
export function createProjectActions(service: ProjectService, handlers: ProjectHandlers): ActionDefinition[] {
  return [
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.create",
      name: "Create Project",
      description: "Create a project: a part of the vault with documents and an agent of its own",
      forPeople: { deed: "Project created" },
      inputSchema: CreateProjectRequestSchema,
      outputSchema: OutcomeSchema.extend({
        project: ProjectResponseSchema.optional(),
        agentId: z.string().optional(),
      }),
      execute: async (input, invocation) =>
        mayEnter(input, invocation) ? handlers.handleCreateProject(input) : REFUSED,
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.archive",
      name: "Archive Project",
      description: "Put a project away. It can be taken up again",
      forPeople: { deed: "Project put away" },
      inputSchema: OfProjectSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input, invocation) => describe("Archive Project", input, invocation),
      execute: async (input, invocation) => {
        await requireReach(service, input, invocation);
        return handlers.handleArchiveProject(input);
      },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      ...MCP_DESTRUCTIVE_PRESET,
      id: "project.delete",
      name: "Delete Project",
      description: "Delete a project with its documents and its agent. What it was about stays in the vault",
      forPeople: { deed: "Project deleted" },
      inputSchema: DeleteProjectRequestSchema,
      outputSchema: OutcomeSchema,
      buildApprovalPayload: (input, invocation) => describe("Delete Project", input, invocation),
      execute: async (input, invocation) => {
        await requireReach(service, input, invocation);
        return handlers.handleDeleteProject(input);
      },
    }),
    defineAction({
      ...PROJECT_CHANGE,
      id: "project.addScopeRule",
      name: "Add Scope Rule",
      description: "Include something in what a project covers, or exclude it",
      forPeople: { name: "Change what a project covers", deed: "Set to cover something else" },
      inputSchema: AddScopeRuleRequestSchema,
      outputSchema: OutcomeSchema.extend({ rule: ScopeRuleResponseSchema.optional() }),
      buildApprovalPayload: describeRule,
      execute: async (input, invocation) => {
        await requireTarget(input, invocation);
        return handlers.handleAddScopeRule({ ...input, ...consentOf(invocation) });
      },
    }),
    defineAction({
      ...PROJECT_READ,
      id: "project.list",
      name: "List Projects",
      description: "List the projects of a vault, the most recently edited first",
      isQuery: true,
      inputSchema: ListProjectsRequestSchema,
      outputSchema: z.object({ projects: z.array(ProjectResponseSchema) }),
      dataScope: undefined,
      execute: async (input, invocation) =>
        mayEnter(input, invocation)
          ? handlers.handleListProjects(input, readingScopeOf(invocation, input.vaultId))
          : { projects: [] },
    }),
    defineAction({
      ...PROJECT_READ,
      dataScope: { kind: "custom" },
      id: "project.listScopeRules",
      name: "List Scope Rules",
      description: "List the rules that decide what the caller's own project covers",
      isQuery: true,
      inputSchema: ListScopeRulesRequestSchema.omit({ projectId: true }),
      outputSchema: ScopeRuleListingSchema,
      execute: async (input, invocation) => {
        const projectId = findOwnProject(input, invocation);
        if (projectId === undefined) return { rules: [], preview: EMPTY_PREVIEW };
        const reader = readingScopeOf(invocation, input.vaultId);
        return handlers.handleListScopeRules({ ...input, projectId }, reader);
      },
    }),
    defineAction({
      ...PROJECT_READ,
      dataScope: { kind: "custom" },
      id: "project.inspectBoundary",
      name: "Inspect Project Boundary",
      description:
        "Name the datastores that the caller's own project covers and the caller may read right now",
      isQuery: true,
      inputSchema: ListScopeRulesRequestSchema.pick({ vaultId: true, sampleLimit: true }),
      outputSchema: ScopeManifestPreviewSchema,
      forModels: listForModels("project.inspectBoundary", "a higher sampleLimit"),
      execute: async (input, invocation) => {
        const projectId = findOwnProject(input, invocation);
        if (projectId === undefined) return EMPTY_PREVIEW;
        const { vaultId, sampleLimit } = input;
        const { datastoreIds } = readingScopeOf(invocation, vaultId);
        return service.getProjectScopeManifestPreview(vaultId, projectId, sampleLimit, datastoreIds);
      },
    }),
  ];

  async function describe(
    action: string,
    { vaultId, projectId }: z.infer<typeof OfProjectSchema>,
    invocation: ActionInvocationContext,
    ...inputSummary: ApprovalFact[]
  ): Promise<ApprovalText> {
    await requireReach(service, { vaultId, projectId }, invocation);
    const { project } = await service.getProjectById(vaultId, projectId);
    return { action, affects: project?.name, inputSummary };
  }

  async function describeRule(
    input: AddScopeRuleRequest,
    invocation: ActionInvocationContext,
  ): Promise<ApprovalText> {
    await requireTarget(input, invocation);
    const target = await service.describeScopeTarget(input.vaultId, input);
    const label = `${input.action === "include" ? "Includes" : "Excludes"} the ${RULE_TYPES[input.ruleType]}`;
    const text = await describe("Add Scope Rule", input, invocation, { label, value: target });
    const opened = await countOpenedConversations(input);
    return opened === 0 ? text : { ...text, impact: `Conversations that can read more: ${opened}` };
  }

  async function requireTarget(
    input: AddScopeRuleRequest,
    invocation: ActionInvocationContext,
  ): Promise<void> {
    await requireReach(service, input, invocation);
    const reader = readingScopeOf(invocation, input.vaultId);
    const isThere = await service.mayNameTarget(input.vaultId, input, reader);
    if (!isThere) throw thereIsNo("datastore", input.targetId);
  }

  async function countOpenedConversations(input: AddScopeRuleRequest): Promise<number | "unknown"> {
    try {
      const { affectedThreadIds, unlockedThreadIds } = await handlers.detectScopeWidening(input);
      return affectedThreadIds.length + unlockedThreadIds.length;
    } catch {
      // A rule that can't be added can't be tried either. The agent hears why.
      return "unknown";
    }
  }
}

const RULE_TYPES = {
  datasource: "sources of the kind",
  datastore: "datastore",
  saved_search: "results of the search",
};

/** A person was asked about what an agent does, and no text that an agent sends stands for that. */
function consentOf({ ctx, surface }: ActionInvocationContext): { readonly confirmationToken?: string } {
  const { action } = evaluateActorTypeGate(PROJECT_CHANGE, ctx, surface);
  return action === "hitl-required" ? { confirmationToken: "approved" } : {};
}
