import type { MessageAttachment } from "../../../../../shared/agent/message-attachment.ts";
import type { ExternalTurnStartRequest } from "../../../../../shared/external-agent/external-agent-requests.ts";
import type { DatastoreScope } from "../../../database/context/datastore-scope.ts";
import type { SourceInventoryItem } from "../../agent/memory/context/receipt/source-inventory-item.ts";
import type { HistoryMessage } from "../../agent/memory/history/checkpoints/checkpoint-summarizer.ts";
import type { ScopeAuthority } from "../../agent/memory/scope/build-scope-authority.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import type { LocalImageInput } from "../prompt/build-local-image-inputs.ts";

/** What goes with a message, as the program reads it. */
export interface ExternalAttachmentContext {
  readonly contextText: string;
  /** "none" where no file was copied for the program. */
  readonly workspaceId: string;
  readonly selectedCount: number;
  readonly omittedCount: number;
  readonly sourceInventoryItem?: SourceInventoryItem | undefined;
}

/** A message of the user with all that was found out for it before a program gets it. */
export interface ExternalTurnRequest
  extends Omit<ExternalTurnStartRequest, "scopeParams" | "datastoreIds" | "userId" | "scopeLockHash"> {
  readonly userId: string;
  readonly scopeLockHash: string;
  /** What the run may read. */
  readonly scopeParams?: ScopeParams | undefined;
  readonly effectiveScopeParams?: ScopeParams | undefined;
  readonly datastoreIds?: readonly string[] | undefined;
  readonly datastoreScope?: DatastoreScope | undefined;
  readonly scopeAuthority?: ScopeAuthority | undefined;
  /** Goes before the instance's own, and that before the application's. */
  readonly workingDirectory?: string;
  readonly attachmentContext?: ExternalAttachmentContext;
  readonly attachmentInputs?: readonly LocalImageInput[];
  /** Names what went with earlier messages. Empty where that is nothing. */
  readonly earlierAttachments?: string;
  /** What went with the message, as its conversation remembers it. */
  readonly attachments?: MessageAttachment[];
  /** The earlier turns, oldest first, and summaries of what was before them. */
  readonly conversationHistory?: readonly HistoryMessage[];
  readonly conversationSummary?: readonly HistoryMessage[];
}
