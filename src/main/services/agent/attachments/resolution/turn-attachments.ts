import type { AttachmentRef, PendingUpload } from "../../../../../../shared/agent/attachment-ref.ts";
import type { ModelFileCapabilities } from "../../../../../../shared/models/model-info.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ReadsOn } from "../../../vault-query/reading/tell-part.ts";
import type { AttachmentGrant } from "../../memory/attachments/attachment-grant.ts";
import type { AttachmentGrantRequest } from "../../memory/attachments/attachment-grant-service.ts";
import { computeScopeLockHash } from "../../memory/scope/compute-scope-lock-hash.ts";
import type { AgentWorkspace, WorkspaceManifestEntry } from "../../workspace/agent-workspace.ts";
import type { AttachmentSpec } from "../processing/attachment-spec.ts";
import { BlockResolver } from "../processing/block-resolver.ts";
import {
  type AttachmentResolutionError,
  attachmentRefLabel,
  WHOLE_TURN,
} from "./attachment-resolution-error.ts";
import { acceptsUpload, detectUploadType, findUpload, type UploadRef } from "./pending-upload.ts";
import type { PreparedAttachmentEntry, TurnAttachmentInput } from "./turn-attachment-input.ts";
import { grantIdOf } from "./turn-grants.ts";

type BlockRef = Extract<AttachmentRef, { type: "block" }>;
type ErrorCode = AttachmentResolutionError["code"];

interface DecodedUpload extends Pick<PendingUpload, "fileName" | "mimeType"> {
  readonly bytes: Buffer;
}

/** Takes the attachments of one message one by one, and keeps what has become of them. */
export class TurnAttachments {
  readonly errors: AttachmentResolutionError[] = [];
  readonly entries: PreparedAttachmentEntry[] = [];
  /** What the model is to read, one for each entry. */
  readonly specs: AttachmentSpec[] = [];
  grants: AttachmentGrant[] = [];
  workspace: AgentWorkspace | undefined;
  readonly #input: TurnAttachmentInput;
  readonly #capabilities: ModelFileCapabilities;
  readonly #now: number;
  readonly #blocks = new BlockResolver();

  constructor(input: TurnAttachmentInput, capabilities: ModelFileCapabilities, now: number) {
    this.#input = input;
    this.#capabilities = capabilities;
    this.#now = now;
  }

  async add(ref: AttachmentRef, index: number): Promise<void> {
    if (index >= this.#capabilities.maxFilesPerTurn) {
      this.refuse(ref, index, "too_many_files", "Too many files");
    } else if (ref.type === "block") {
      await this.#addBlock(ref, index);
    } else if (ref.type === "file" || ref.type === "image") {
      await this.#addUpload(ref, index);
    } else {
      const message = `References of this kind can't be attached: ${ref.type}`;
      this.refuse(ref, index, "unsupported_reference", message);
    }
  }

  refuse(ref: AttachmentRef, referenceIndex: number, code: ErrorCode, message: string): void {
    const displayName = attachmentRefLabel(ref);
    this.errors.push({ code, referenceIndex, attachmentType: ref.type, displayName, message });
  }

  failAsWhole(
    attachmentType: "processor" | "workspace" | "grant",
    message: string,
    code: ErrorCode = "processing_failed",
  ): void {
    this.errors.push({ code, referenceIndex: WHOLE_TURN, attachmentType, displayName: null, message });
  }

  /** Notes of what the model reads only the beginning. */
  noteShortened(shortened: ReadonlyMap<AttachmentSpec, ReadsOn> = new Map()): void {
    for (const [spec, readsOn] of shortened) {
      const index = this.specs.indexOf(spec);
      this.entries[index] = { ...this.entries[index]!, readsOn };
    }
  }

  /** Takes everything back, as far as that is possible. */
  async revokeResolvedGrants(): Promise<void> {
    const grants: AttachmentGrant[] = [];
    for (const grant of this.grants) {
      await this.#withdrawFiles(grant);
      grants.push(await this.#revoke(grant));
    }
    this.grants = grants;
  }

  async #addBlock(ref: BlockRef, index: number): Promise<void> {
    const { vaultId, projectId = null, allowedOps = ["resolve", "process", "read", "revoke"] } = this.#input;
    if (!this.#capabilities.documentInput) {
      const message = "Selected model does not accept text reference attachments";
      return this.refuse(ref, index, "unsupported_mime", message);
    }
    const blockId = String(ref.blockId);
    const { timeRange } = this.#input.effectiveScopeParams ?? {};
    const owner = this.#blocks.findOwner(blockId, vaultId, timeRange);
    if (!owner) return this.refuse(ref, index, "unsupported_reference", "Block is not available");
    const grant = await this.#grant({
      sourceKind: "block",
      custodyTier: "reference_only",
      allowedOps,
      sourceRef: { type: "block", blockId, referenceIndex: index },
      owner: { ...owner, projectId },
    });
    this.entries.push({
      ...describeGrant(grant),
      attachmentId: `block-${blockId}`,
      mimeType: null,
      byteCount: null,
    });
    const { includeText = true, includeMetadata = false, summarize, maxTokens } = ref;
    this.specs.push({
      type: "block",
      display: ref.display || `Block ${blockId}`,
      config: { blockId, includeText, includeMetadata, summarize, maxTokens },
    });
  }

  async #addUpload(ref: UploadRef, index: number): Promise<void> {
    const upload = findUpload(ref);
    if (!upload) return this.refuse(ref, index, "unsupported_reference", "Attachment has no uploaded file");
    const bytes = Buffer.from(upload.data, "base64");
    const mimeType = detectUploadType(upload, bytes);
    const refusal = this.#findRefusal(ref, bytes, mimeType);
    if (refusal) return this.refuse(ref, index, ...refusal);
    await this.#materialize(ref, index, { fileName: upload.fileName, mimeType, bytes });
  }

  #findRefusal(ref: UploadRef, { length }: Buffer, mimeType: string): [ErrorCode, string] | undefined {
    const { maxFileSize } = this.#capabilities;
    if (length === 0) return ["invalid_upload", "Empty upload"];
    if (maxFileSize > 0 && length > maxFileSize) {
      return ["too_large", `Attachment exceeds ${maxFileSize} byte limit`];
    }
    if (acceptsUpload(this.#capabilities, ref.type, mimeType)) return undefined;
    return ["unsupported_mime", `Attachment MIME type is not supported: ${mimeType}`];
  }

  async #materialize(ref: UploadRef, index: number, upload: DecodedUpload): Promise<void> {
    const { fileName, mimeType, bytes } = upload;
    const { allowedOps = ["resolve", "process", "materialize", "read", "revoke", "cleanup"] } = this.#input;
    const byteCount = bytes.length;
    const attachmentId = `attachment-${index + 1}`;
    const { turnId, workspaceService } = this.#input;
    const grantId = turnId && grantIdOf(turnId, attachmentId);
    const kept = grantId ? await this.#findKeptFile(grantId) : undefined;
    const { workspaceId, rootPath } = await this.#ensureWorkspace();
    const grant = await this.#grant({
      sourceKind: "pending_upload",
      custodyTier: "workspace_projection",
      workspaceId,
      allowedOps,
      sourceRef: { type: ref.type, fileName, mimeType, byteCount, referenceIndex: index },
      ...(grantId && { grantId }),
    });
    const { logicalPath } =
      kept ??
      (await workspaceService.materializeAttachment({
        ...describeGrant(grant),
        workspaceId,
        attachmentId,
        mimeType,
        byteCount,
        bytes,
        originalName: fileName,
        now: this.#now,
      }));
    const path = `${rootPath}/${logicalPath}`;
    const nameToRead = `logicalPath ${logicalPath}`;
    const display = ref.display || fileName;
    this.entries.push({
      ...describeGrant(grant),
      attachmentId,
      mimeType,
      byteCount,
      logicalPath,
      materializedPath: path,
      displayName: display,
    });
    this.specs.push(this.#describeUpload(ref, { path, display, fileName, mimeType, nameToRead }));
  }

  #describeUpload(
    ref: UploadRef,
    file: {
      readonly path: string;
      readonly display: string;
      readonly fileName: string;
      readonly mimeType: string;
      readonly nameToRead: string;
    },
  ): AttachmentSpec {
    const { path, display, fileName, mimeType, nameToRead } = file;
    if (ref.type === "image") {
      const { multiModal = true } = ref;
      return { type: "image", display, config: { source: { type: "path", path, mimeType }, multiModal } };
    }
    const { processingMode = "full" } = ref;
    const { maxFileSize: maxSize } = this.#capabilities;
    const config = { path, fileName, mimeType, processingMode, maxSize, nameToRead };
    return { type: "file", display, config };
  }

  /** From an earlier attempt at the same answer. */
  async #findKeptFile(grantId: string): Promise<WorkspaceManifestEntry | undefined> {
    const { threadId, workspaceService } = this.#input;
    const found = await workspaceService.findFileOfGrant(grantId);
    if (found?.workspace.threadId !== threadId) return undefined;
    this.workspace ??= found.workspace;
    return found.workspace.workspaceId === this.workspace.workspaceId ? found.entry : undefined;
  }

  async #ensureWorkspace(): Promise<AgentWorkspace> {
    const { vaultId, threadId, projectId = null, scopeAuthority, workspaceService } = this.#input;
    this.workspace ??= await workspaceService.ensureWorkspace({
      vaultId,
      threadId,
      projectId,
      now: this.#now,
      scopeLockHash: computeScopeLockHash(scopeAuthority),
    });
    return this.workspace;
  }

  async #grant(
    source: Pick<AttachmentGrantRequest, "sourceKind" | "sourceRef" | "custodyTier" | "allowedOps"> &
      Partial<Pick<AttachmentGrantRequest, "grantId" | "owner" | "workspaceId">>,
  ): Promise<AttachmentGrant> {
    const { vaultId, threadId, projectId = null, actorId } = this.#input;
    const { scopeAuthority, effectiveScopeParams, grantService } = this.#input;
    const { runtimeBackend = "internal", destination = "internal_model" } = this.#input;
    const { providerKind, externalRuntimeInstanceId, modelId, consentVersion, consentId } = this.#input;
    const grant = await grantService.createGrant({
      vaultId,
      threadId,
      projectId,
      actorId,
      actorType: "user",
      now: this.#now,
      scopeAuthority,
      ...(effectiveScopeParams && { effectiveScopeParams }),
      runtimeBackend,
      destination,
      providerKind,
      externalRuntimeInstanceId,
      modelId,
      consentVersion,
      consentId,
      ...source,
    });
    this.grants.push(grant);
    return grant;
  }

  async #withdrawFiles({ grantId }: AttachmentGrant): Promise<void> {
    if (!this.workspace) return;
    const { workspaceId } = this.workspace;
    try {
      await this.#input.workspaceService.revokeGrant({ workspaceId, grantId, now: this.#now });
    } catch (error) {
      const message = `Failed to revoke attachment workspace projection: ${messageOf(error)}`;
      this.failAsWhole("workspace", message);
    }
  }

  async #revoke(grant: AttachmentGrant): Promise<AttachmentGrant> {
    try {
      return await this.#input.grantService.revokeGrant({ grantId: grant.grantId, now: this.#now });
    } catch (error) {
      this.failAsWhole("grant", `Failed to revoke attachment grant: ${messageOf(error)}`);
      return grant;
    }
  }
}

const describeGrant = ({ grantId, workspaceId, sourceKind, custodyTier }: AttachmentGrant) => ({
  grantId,
  workspaceId,
  sourceKind,
  custodyTier,
});
