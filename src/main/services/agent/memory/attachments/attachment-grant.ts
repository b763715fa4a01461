import { randomUUID } from "node:crypto";
import { z } from "zod";

export const AttachmentSourceKindSchema = z.enum(["block", "pending_upload"]);
export type AttachmentSourceKind = z.infer<typeof AttachmentSourceKindSchema>;

const AttachmentOperationSchema = z.enum([
  "resolve",
  "process",
  "materialize",
  "read",
  "egress",
  "revoke",
  "cleanup",
]);
export type AttachmentOperation = z.infer<typeof AttachmentOperationSchema>;

export const OptionalTextSchema = z.string().nullable().default(null);
const OptionalTimeSchema = z.int().nullable().default(null);

/** Who attached a source, and what takes it where. Receipts tell the same. */
export const CUSTODY_SHAPE = {
  vaultId: z.string().min(1),
  threadId: z.string().min(1),
  projectId: OptionalTextSchema,
  actorId: z.string().min(1),
  actorType: z.enum(["user", "agent", "app", "plugin"]),
  sourceKind: AttachmentSourceKindSchema,
  /** The folder of the agent that holds a copy of the file. */
  workspaceId: OptionalTextSchema,
  /** Whether the agent gets the source only as text, or a copy of its bytes. */
  custodyTier: z.enum(["reference_only", "workspace_projection"]),
  /** "internal", or the kind of the outside program that answers. */
  runtimeBackend: z.string().min(1),
  providerKind: OptionalTextSchema,
  externalRuntimeInstanceId: OptionalTextSchema,
  modelId: OptionalTextSchema,
  /** "none" while no model has been chosen. */
  destination: z.enum(["internal_model", "external_runtime", "none"]),
  consentVersion: OptionalTextSchema,
  consentId: OptionalTextSchema,
  /** Milliseconds since the epoch, as all times here. */
  createdAt: z.int().default(() => Date.now()),
};

export const AttachmentGrantSchema = z.object({
  ...CUSTODY_SHAPE,
  grantId: z
    .string()
    .min(1)
    .default(() => randomUUID()),
  /** Tells sources apart without naming them. */
  sourceRefHash: z.string().min(1),
  /** What could be read when the source was attached. */
  scopeLockHash: z.string().min(1),
  scopeStatus: z.enum(["selected", "narrowed"]),
  scopeReason: z.string(),
  scopeBoundaryDimensions: z.array(z.string()),
  allowedOps: z.array(AttachmentOperationSchema),
  /** Without it, the grant never expires. */
  expiresAt: OptionalTimeSchema,
  revokedAt: OptionalTimeSchema,
});

/** Says that an agent may use something that was attached to a conversation, and for what. */
export type AttachmentGrant = Readonly<z.output<typeof AttachmentGrantSchema>>;

/** Already in the very millisecond at which it expires. */
export function isGrantExpired({ expiresAt }: Pick<AttachmentGrant, "expiresAt">, now: number): boolean {
  return expiresAt !== null && expiresAt <= now;
}
