import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import type { AttachmentActionDeps } from "./attachment-action-deps.ts";
import { toWorkspaceFileListing, WorkspaceFileListingSchema } from "./to-workspace-file-listing.ts";
import {
  findOwnWorkspace,
  findProjectWorkspace,
  listFiles,
  requireAccessibleWorkspace,
} from "./workspace-access.ts";

export function createWorkspaceListAction({
  openServices,
  runScopes,
}: AttachmentActionDeps): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "fs.workspace.list",
    name: "List Workspace Files",
    description: "List the active, manifest-backed files materialised into an agent attachment workspace",
    forPeople: { name: "List attached files", purpose: "See which files are attached to the conversation" },
    domain: "fs",
    isQuery: true,
    inputSchema: z.object({
      workspaceId: z.string().min(1).optional().describe("Without it, the files of this conversation"),
    }),
    outputSchema: z.object({
      /** Null where nothing has been attached. */
      workspaceId: z.string().nullable(),
      files: z.array(WorkspaceFileListingSchema),
      projectWorkspaceId: z
        .string()
        .optional()
        .describe("Has the files that the agent of this project wrote: list them with this id"),
    }),
    vaultScoped: true,
    longRunning: false,
    idempotent: true,
    dataScope: { kind: "custom", readsNoDatastore: true },
    tags: ["agent", "attachment", "workspace", "read"],
    execute: async ({ workspaceId }, invocation) => {
      const services = await openServices();
      const run = runScopes.find(invocation);
      const workspace = workspaceId
        ? await requireAccessibleWorkspace(workspaceId, invocation, run, services)
        : await findOwnWorkspace(invocation, run, services);
      const ofProject = workspaceId ? null : await findProjectWorkspace(invocation, run, services);
      const project = ofProject && { projectWorkspaceId: ofProject.workspaceId };
      if (!workspace) return { workspaceId: null, files: [], ...project };
      const files = (await listFiles(workspace, services)).map(toWorkspaceFileListing);
      return { workspaceId: workspace.workspaceId, files, ...project };
    },
  });
}
