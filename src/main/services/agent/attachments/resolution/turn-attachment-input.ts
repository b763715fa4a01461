import type { AttachmentRef } from "../../../../../../shared/agent/attachment-ref.ts";
import type { ModelFileCapabilities } from "../../../../../../shared/models/model-info.ts";
import type { HasTool, ReadsOn } from "../../../vault-query/reading/tell-part.ts";
import type { AttachmentGrant, AttachmentOperation } from "../../memory/attachments/attachment-grant.ts";
import type { AttachmentGrantService } from "../../memory/attachments/attachment-grant-service.ts";
import type { SourceInventoryItem } from "../../memory/context/receipt/source-inventory-item.ts";
import type { ScopeAuthority } from "../../memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../memory/scope/scope-params.ts";
import type { AgentWorkspaceService } from "../../workspace/agent-workspace-service.ts";
import type { AttachmentProcessor } from "../processing/attachment-processor.ts";
import type { AttachmentResolutionError } from "./attachment-resolution-error.ts";

/** What goes with a message, and who gets to read it. */
export interface TurnAttachmentInput {
  readonly attachmentRefs: readonly AttachmentRef[];
  readonly vaultId: string;
  readonly threadId: string;
  readonly projectId?: string | null | undefined;
  readonly actorId: string;
  readonly scopeAuthority: ScopeAuthority;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  /** What the model can call to read on in what it gets only a part of. */
  readonly hasTool: HasTool;
  /** A model of which nothing is known takes no files. */
  readonly modelFileCapabilities?: ModelFileCapabilities | null | undefined;
  readonly workspaceService: Pick<
    AgentWorkspaceService,
    "ensureWorkspace" | "findFileOfGrant" | "materializeAttachment" | "revokeGrant"
  >;
  readonly grantService: Pick<AttachmentGrantService, "createGrant" | "revokeGrant">;
  /** Names the answer. Another attempt at it has the same. */
  readonly turnId?: string;
  readonly processor?: Pick<AttachmentProcessor, "processAttachments">;
  readonly now?: number;
  readonly allowedOps?: AttachmentOperation[];
  readonly runtimeBackend?: string;
  readonly providerKind?: string;
  readonly externalRuntimeInstanceId?: string;
  readonly modelId?: string;
  readonly destination?: AttachmentGrant["destination"];
  readonly consentVersion?: string;
  readonly consentId?: string;
}

/** An attachment that the model may read. */
export interface PreparedAttachmentEntry
  extends Pick<AttachmentGrant, "grantId" | "workspaceId" | "sourceKind" | "custodyTier"> {
  readonly attachmentId: string;
  readonly mimeType: string | null;
  readonly byteCount: number | null;
  /** Below the workspace's folder. Only uploads have files. */
  readonly logicalPath?: string;
  readonly materializedPath?: string;
  readonly displayName?: string;
  /** What gives the model the rest, where it was sent only the beginning. */
  readonly readsOn?: ReadsOn;
}

export interface TurnAttachmentResolution {
  /** To stand right before the message. What others wrote has no more weight than what the user says. */
  readonly contextMessages: readonly { readonly role: "user"; readonly content: string }[];
  /** The pictures, for the message itself. */
  readonly userContentParts?: readonly { readonly type: "image"; readonly image: string }[];
  readonly errors: readonly AttachmentResolutionError[];
  /** Also those that have been revoked again. */
  readonly grants: readonly AttachmentGrant[];
  readonly entries: readonly PreparedAttachmentEntry[];
  readonly sourceInventoryItem?: SourceInventoryItem;
  readonly workspace?: { readonly workspaceId: string; readonly rootPath: string };
}
