import { z } from "zod";
import { canonicalJson } from "../memory/canonical-json.ts";
import { digestOf } from "../memory/digest.ts";

export const AGENT_WORKSPACE_SCHEMA_VERSION = 1;

const OptionalTextSchema = z.string().nullable().default(null);
const OptionalNumberSchema = z.int().nullable().default(null);

export const AgentWorkspaceSchema = z.object({
  workspaceId: z.string(),
  vaultId: z.string(),
  /** `PROJECT_WORKSPACE_THREAD_ID` where the folder serves all conversations of a project. */
  threadId: z.string(),
  projectId: OptionalTextSchema,
  rootPath: z.string(),
  /** What could be read when the folder was made. Nobody with another scope finds it. */
  scopeLockHash: z.string(),
  status: z.enum(["active", "cleaned_up"]),
  mode: z.enum(["read_only", "write_enabled", "write_pending_checkpoint"]),
  /** Milliseconds since the epoch, as all times here. */
  createdAt: z.int(),
  lastUsedAt: z.int(),
  expiresAt: OptionalNumberSchema,
  manifestHash: z.string(),
  /** The manifest's hash when a project's files were last carried into its vault. */
  foldedManifestHash: OptionalTextSchema,
  schemaVersion: z.int(),
});

/** A folder with files that an agent may read, and that of a project with those that it writes. */
export type AgentWorkspace = Readonly<z.output<typeof AgentWorkspaceSchema>>;
export type AgentWorkspaceMode = AgentWorkspace["mode"];

export const WorkspaceManifestEntrySchema = z.object({
  entryId: z.string(),
  workspaceId: z.string(),
  /** Below the workspace's folder, with slashes. */
  logicalPath: z.string(),
  /** Empty, as the grant, where the agent wrote the file itself. */
  attachmentId: z.string(),
  grantId: z.string(),
  sourceKind: z.string(),
  custodyTier: z.string(),
  resourceUri: OptionalTextSchema,
  mimeType: OptionalTextSchema,
  byteCount: OptionalNumberSchema,
  originalName: OptionalTextSchema,
  materializedAt: z.int(),
  /** Since when the file is gone. */
  revokedAt: OptionalNumberSchema,
});

/** A file of a workspace. What has no entry does not exist for the agent. */
export type WorkspaceManifestEntry = Readonly<z.output<typeof WorkspaceManifestEntrySchema>>;

export function computeManifestHash(entries: readonly WorkspaceManifestEntry[]): string {
  const told = entries.map(
    ({ entryId, logicalPath, attachmentId, grantId, custodyTier, materializedAt, revokedAt }) => ({
      entryId,
      logicalPath,
      attachmentId,
      grantId,
      custodyTier,
      materializedAt,
      revokedAt,
    }),
  );
  return digestOf(canonicalJson(told));
}
