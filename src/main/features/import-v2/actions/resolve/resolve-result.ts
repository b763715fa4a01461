import type { ReceiptAuditFields } from "../../../../services/receipts/invocation-receipt.ts";
import type { ResolvedResource } from "../../packages/resource-resolver.ts";

/** On whose behalf a file is asked for. */
export interface ResolveRequest {
  readonly actor: "agent" | "user";
  readonly threadId?: string;
  readonly agentId?: string;
}

export type ResolveRefusalReason =
  | "RATE_LIMIT_HIT"
  | "OUT_OF_SCOPE"
  | "DATASTORE_DELETION_IN_PROGRESS"
  | "BLACKLISTED_PATH"
  | "SYMLINK_OUT_OF_SCOPE"
  | "FILE_NO_LONGER_EXISTS"
  | "RESOURCE_NOT_FOUND";

export interface ResolveRefusal {
  readonly kind: "refused";
  readonly reason: ResolveRefusalReason;
  readonly message: string;
}

/** The file is not, or may not be, what it was when it was imported. */
export type ResolveWarning = "STALE_CONTENT" | "HASH_NOT_AVAILABLE";

interface Resolved {
  readonly kind: "ok";
  readonly source: "filesystem" | "resource";
  readonly receipt: Required<Pick<ReceiptAuditFields, "targetPath" | "staleContent">> & {
    readonly resolverSource?: ResolvedResource["source"];
  };
}

export interface ResolvedBytes extends Resolved {
  readonly bytes: Uint8Array;
  /** Empty for a user. */
  readonly contentHashPrefix: string;
  readonly warnings: readonly ResolveWarning[];
}

export interface ResolvedPath extends Resolved {
  readonly absolutePath: string;
  readonly isDirectory: boolean;
}

export function refused(reason: ResolveRefusalReason, message: string): ResolveRefusal {
  return { kind: "refused", reason, message };
}
