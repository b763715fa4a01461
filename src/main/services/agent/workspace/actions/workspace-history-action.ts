import { z } from "zod";
import { MCP_READ_PRESET } from "../../../../../../shared/actions/capability-presets.ts";
import { OTelLoggerFactory } from "../../../../core/logging/otel-logger-factory.ts";
import { openUserVault, type UserVault } from "../../../../database/vault/open-user-vault.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type {
  ActionDefinition,
  ActionInvocationContext,
} from "../../../action-registry/action-definition.ts";
import { defineAction } from "../../../action-registry/define-action.ts";
import { datastoreDirOf } from "../../../datastore/rewind/rewind-task.ts";
import { projectWorkspaceHistory } from "../history/project-workspace-history.ts";
import type { WorkspaceHistory } from "../history/read-workspace-history.ts";
import { findAccessDenial, ProjectIdSchema, resolveProject } from "./authorize-workspace-access.ts";

/** As many as the longest text of a file can have. */
const MAX_BLOCKS = 5000;
/** As long as the longest line of a file can be. */
const MAX_CHARACTERS = 1024 * 1024;

const InputSchema = z.object({
  vaultId: z.string().min(1),
  projectId: ProjectIdSchema,
  targetSequence: z
    .int()
    .optional()
    .describe(
      "Without it, the state before the latest change of `path`. Lower numbers than its own lead further back.",
    ),
  path: z.string().min(1).optional().describe("Only this file or folder."),
  limit: z.int().min(1).max(MAX_BLOCKS).default(200).describe("How many blocks to return at most."),
  maxBytesPerBlock: z
    .int()
    .min(1)
    .max(MAX_CHARACTERS)
    .default(4096)
    .describe("How much of each block's content to return at most."),
});

const OutputSchema = z.object({
  vaultId: z.string(),
  projectId: z.string(),
  targetSequence: z.int().nullable(),
  blocks: z.array(
    z.object({
      sourceUid: z.string(),
      content: z.string(),
      container: z.string().nullable(),
      structureType: z.string(),
      sequence: z.number(),
      truncated: z.boolean(),
    }),
  ),
  truncated: z.boolean(),
  error: z.string().nullable(),
});

type Input = z.output<typeof InputSchema>;

const DESCRIPTION = `Read what the files of YOUR project's agent workspace said earlier, and return their blocks.

Use when:
- You need an earlier version of a file, or one that was deleted.

Input: \`path\`, \`projectId\`, \`targetSequence\`, \`limit\`, \`maxBytesPerBlock\`.
- The project id can be left out. It must be that of the project this run is bound to: another project's workspace gives error 'project-scope-denied'.
- Without \`targetSequence\`, you get the state before the latest change of \`path\`, or of any file, with its number. Lower numbers lead further back; one that can't be rebuilt gives error 'sequence-out-of-range'.

Output: \`{ vaultId, projectId, targetSequence, blocks, truncated, error }\`. \`sourceUid\` and \`container\` are region-relative logical paths. The blocks below a file, each in a new line, are its text. \`truncated\` tells that there are more blocks, or that a block's content was cut. \`error\` is null on success, or a stable reason.`;

const logger = OTelLoggerFactory.getLogger("kestrune.agent.workspace.history");

/** `settle` has the vault take over what was changed a moment ago. */
export function createWorkspaceHistoryAction(
  settle: (vaultId: string, projectId: string) => Promise<void>,
): ActionDefinition {
  return defineAction({
    ...MCP_READ_PRESET,
    id: "fs.workspace.history",
    name: "Read Workspace History",
    description: DESCRIPTION,
    forPeople: {
      name: "Read earlier files of the project",
      purpose: "See what the files of the project said earlier",
    },
    domain: "fs",
    inputSchema: InputSchema,
    outputSchema: OutputSchema,
    forModels: { project: projectWorkspaceHistory },
    vaultScoped: true,
    dataScope: { kind: "custom" },
    longRunning: false,
    idempotent: true,
    tags: ["agent", "workspace", "history", "read"],
    async execute(input, invocation) {
      const resolved = resolveProject(input, invocation);
      const found = await readHistory(input, resolved, invocation, settle);
      const { targetSequence = null } = input;
      if (typeof found === "string") {
        return { ...resolved.project, targetSequence, blocks: [], truncated: false, error: found };
      }
      return { ...resolved.project, ...found, blocks: [...found.blocks], error: null };
    },
  });
}

async function readHistory(
  { targetSequence, path, limit, maxBytesPerBlock }: Input,
  { project, binding }: ReturnType<typeof resolveProject>,
  invocation: ActionInvocationContext,
  settle: (vaultId: string, projectId: string) => Promise<void>,
): Promise<WorkspaceHistory | string> {
  const { vaultId, projectId } = project;
  const denial = findAccessDenial(vaultId, invocation);
  if (denial) return denial;
  let vault: UserVault;
  try {
    vault = await openUserVault(vaultId);
  } catch (error) {
    const details = { vaultId, error: messageOf(error) };
    logger.error("Failed to resolve vault DB for fs.workspace.history", details);
    return "vault-db-error";
  }
  const { hasProjectDatastore, resolveWorkspaceHistoryTarget } = await import(
    "../fold/workspace-region-target.ts"
  );
  // A run reads its own project. Only a person in the window may read all.
  const isPerson = invocation.ctx.type === "user" && invocation.surface === "in-app";
  const isOpen = binding === "none" && isPerson && hasProjectDatastore(vault.connect(), projectId);
  if (binding !== "own" && !isOpen) return "project-scope-denied";
  await settle(vaultId, projectId);
  const target = resolveWorkspaceHistoryTarget(vault.connect(), projectId);
  if (!target) return "workspace-not-found";
  const { datastoreGuid } = target;
  const datastoreDir = datastoreDirOf({ vaultPath: vault.path, datastoreGuid });
  const details = { vaultId, targetSequence };
  try {
    const found = await vault.runInWorker("readWorkspaceHistory", {
      ...target,
      datastoreDir,
      targetSequence,
      path,
      limit,
      maxBytesPerBlock,
    });
    if (!("declined" in found)) return found;
    const reason = { ...details, reason: found.declined };
    logger.info("fs.workspace.history reconstruction declined", reason);
    return "sequence-out-of-range";
  } catch (error) {
    logger.error("fs.workspace.history reconstruction failed", { ...details, error: messageOf(error) });
    return "reconstruction-error";
  }
}
