import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import type { ActionDefinition } from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { findRestOfFile } from "../../receipts/project-resolved-bytes.ts";
import type { AttachmentActionDeps } from "./attachment-action-deps.ts";
import { projectWorkspaceFile } from "./project-workspace-file.ts";
import { DEFAULT_MAX_BYTES, EncodingSchema, readForModel } from "./read-for-model.ts";
import { WorkspaceFileListingSchema } from "./to-workspace-file-listing.ts";
import {
  deriveAskingScope,
  findOwnWorkspace,
  listFiles,
  requireAccessibleWorkspace,
} from "./workspace-access.ts";

const InputSchema = z.object({
  workspaceId: z.string().min(1).optional().describe("Without it, a file of this conversation"),
  logicalPath: z.string().min(1).describe("The file's path as fs.workspace.list gives it"),
  maxBytes: z
    .int()
    .positive()
    .optional()
    .describe(`Larger files are refused unless there is an offset. ${DEFAULT_MAX_BYTES} by default`),
  offset: z.int().nonnegative().optional().describe("From which character on, to read a long text in parts"),
  encoding: EncodingSchema.optional().describe(
    "Texts come as utf8 unless base64 is asked for, also those of PDFs and Office documents. Other files always come as base64",
  ),
});

const OutputSchema = WorkspaceFileListingSchema.pick({
  logicalPath: true,
  attachmentId: true,
  grantId: true,
  sourceKind: true,
  custodyTier: true,
  mimeType: true,
}).extend({
  workspaceId: z.string(),
  byteCount: z.int(),
  encoding: EncodingSchema,
  content: z.string(),
  truncated: z.boolean(),
  nextOffset: z.int().optional().describe("Where the text goes on"),
});

export function createWorkspaceReadAction({
  openServices,
  runScopes,
}: AttachmentActionDeps): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "fs.workspace.read",
    name: "Read Workspace File",
    description: "Read a bounded manifest file from an agent attachment workspace by logical path",
    forPeople: { name: "Read an attached file", purpose: "Read a file that is attached to the conversation" },
    domain: "fs",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    forModels: { project: projectWorkspaceFile, findRest: findRestOfFile },
    vaultScoped: true,
    longRunning: false,
    idempotent: true,
    dataScope: { kind: "custom", readsNoDatastore: true },
    tags: ["agent", "attachment", "workspace", "read"],
    execute: async (input, invocation) => {
      const { workspaceId, logicalPath } = input;
      const services = await openServices();
      const run = runScopes.find(invocation);
      const workspace = workspaceId
        ? await requireAccessibleWorkspace(workspaceId, invocation, run, services)
        : await findOwnWorkspace(invocation, run, services);
      const files = workspace ? await listFiles(workspace, services) : [];
      const entry = files.find((file) => file.logicalPath === logicalPath);
      if (!workspace || !entry) throw new Error("Workspace file is not available");
      const { attachmentId, grantId, sourceKind, custodyTier, mimeType } = entry;
      // What an agent wrote itself was never attached.
      if (grantId !== "") {
        await services.grantService.assertGrantActive({
          grantId,
          operation: "read",
          ...deriveAskingScope(workspace, invocation, run),
          owner: { vaultId: workspace.vaultId, projectId: workspace.projectId },
        });
      }
      const file = await readForModel(entry, input, services);
      return {
        workspaceId: workspace.workspaceId,
        logicalPath,
        attachmentId,
        grantId,
        sourceKind,
        custodyTier,
        mimeType,
        ...file,
        truncated: file.nextOffset !== undefined,
      };
    },
    sanitizeInputForReceipt: ({ maxBytes = DEFAULT_MAX_BYTES, encoding = "utf8", ...input }) => ({
      ...input,
      maxBytes,
      encoding,
    }),
    sanitizeOutputForReceipt: (output) => ({ ...output, content: "[REDACTED]", contentRedacted: true }),
  });
}
