/*
 * Turns the attachments of a message into text, a working directory and image inputs for a program
 * outside. The services are opened on first need and kept for later messages. The references are
 * then resolved into a workspace with grants, and each active grant is checked and recorded before
 * the request with the directory is returned. An error on this way rejects the whole message, so
 * it isn't sent without its attachments or without a record of them. Attachments that need no file
 * skip the recording and travel as text alone.
 */
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import { messageOf } from "../../../libs/message-of.ts";
import type { OpenAttachmentServices } from "../../agent/attachments/open-attachment-services.ts";
import type {
  PreparedAttachmentEntry,
  TurnAttachmentResolution,
} from "../../agent/attachments/resolution/turn-attachment-input.ts";
import { describeAttachments } from "../../agent/engine/chat/describe-attachments.ts";
import type { AttachmentGrant } from "../../agent/memory/attachments/attachment-grant.ts";
import type { HasTool } from "../../vault-query/reading/tell-part.ts";
import { defaultFileCapabilities } from "../instances/default-provider-instances.ts";
import { buildLocalImageInputs } from "../prompt/build-local-image-inputs.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";

export interface ExternalDelivery {
  readonly request: ExternalTurnRequest;
  readonly instance: ProviderInstance;
  /** Names what the user has agreed to. */
  readonly consentId: string;
  /** Milliseconds since the epoch. */
  readonly now: number;
  /** Which tools the program has. */
  readonly hasTool: HasTool;
}

/**
 * Takes the entries and grants of one resolution together: they are matched by grantId when the
 * receipts are written.
 */
export interface DeliveredAttachments extends ExternalDelivery {
  readonly preparedEntries: readonly PreparedAttachmentEntry[];
  readonly grants: readonly AttachmentGrant[];
}

const logger = OTelLoggerFactory.getLogger("kestrune.subsystem.external-agent");

/** Hands over to programs outside what goes with a message, and records that first. */
export class ExternalAttachmentDelivery {
  readonly #openServices: () => Promise<OpenAttachmentServices>;
  /**
   * Stays undefined until an opening succeeds. A failed one leaves it so, which is what lets a
   * later call try again.
   */
  #services: OpenAttachmentServices | undefined;

  constructor(openServices: () => Promise<OpenAttachmentServices>) {
    this.#openServices = openServices;
  }

  /** Never fails: where the services can't be opened, the next message with attachments tries again. */
  async initializeAttachmentServices(): Promise<void> {
    if (this.#services) return;
    try {
      this.#services = await this.#openServices();
      const databases = { workspaceDatabase: "agent-workspace.db", receiptDatabase: "agent-receipts.db" };
      logger.info("External runtime attachment services initialized", databases);
    } catch (error) {
      const message = "External runtime attachment services unavailable — attachment turns fail closed";
      logger.warn(message, { error: messageOf(error) });
    }
  }

  /** The message with all that the program may read of its attachments. */
  async prepareExternalAttachmentDelivery(delivery: ExternalDelivery): Promise<ExternalTurnRequest> {
    const { request } = delivery;
    // Returns the very same request when there is nothing attached, before any service is opened.
    if (!request.attachmentRefs?.length) return request;
    const resolution = await this.#resolve(delivery);
    const { workspace, grants, entries } = resolution;
    const attachmentContext = describeContext(resolution, request.attachmentRefs.length);
    const attachments = describeAttachments(request.attachmentRefs, resolution);
    // Without a workspace or grants there is no file to read, so the request gets the text and
    // descriptions but no working directory and no receipts.
    if (!workspace || grants.length === 0) return { ...request, attachmentContext, attachments };
    // Has to be awaited before the request is returned: if a check or a receipt fails, the error
    // stops the caller from ever getting the directory and the image paths.
    await this.persistExternalAttachmentReceipts({ ...delivery, preparedEntries: entries, grants });
    const attachmentInputs = buildLocalImageInputs(entries, grants);
    return {
      ...request,
      attachmentContext,
      attachments,
      workingDirectory: workspace.rootPath,
      ...(attachmentInputs.length > 0 && { attachmentInputs }),
    };
  }

  /**
   * Doesn't open the services itself, so they must have been opened before, or it throws. Grants
   * are handled one after another, and the first failure ends the loop. Receipts written earlier
   * in the loop aren't taken back here.
   */
  async persistExternalAttachmentReceipts(delivered: DeliveredAttachments): Promise<void> {
    const { preparedEntries, grants, request, now } = delivered;
    const { scopeAuthority, effectiveScopeParams, vaultId, threadId, userId: actorId } = request;
    if (!this.#services) throw new Error("External runtime attachment receipt services are unavailable");
    if (!scopeAuthority) throw new Error("External runtime attachment scope authority is unavailable");
    const { grantService, receiptService } = this.#services;
    const projectId = findProjectId(request);
    // One description of the recipient serves both the consent check and the receipt, so what is
    // recorded is what was checked.
    const recipient = describeRecipient(delivered);
    const entries = new Map(preparedEntries.map((entry) => [entry.grantId, entry]));
    for (const { grantId, revokedAt } of grants) {
      // A revoked grant, or one without a prepared entry, is passed over: it gets neither a check
      // nor a receipt.
      const entry = revokedAt === null ? entries.get(grantId) : undefined;
      if (!entry) continue;
      // Comes before the receipt, so that a grant which is refused here leaves no record of having
      // been sent.
      await grantService.assertGrantActive({
        grantId,
        operation: "egress",
        now,
        scopeAuthority,
        ...(effectiveScopeParams && { effectiveScopeParams }),
        owner: { vaultId, projectId },
        egressConsent: recipient,
      });
      const { attachmentId, workspaceId, sourceKind, mimeType, byteCount, custodyTier } = entry;
      await receiptService.persistReceipt(
        {
          eventType: "sent_to_external",
          destination: "external_runtime",
          ...recipient,
          attachmentId,
          grantId,
          workspaceId,
          sourceKind,
          mimeType,
          byteCount,
          custodyTier,
          vaultId,
          threadId,
          projectId,
          actorId,
          actorType: "user",
          createdAt: now,
        },
        "agent-pre-commit",
      );
    }
  }

  async #resolve(delivery: ExternalDelivery): Promise<TurnAttachmentResolution> {
    const { request, instance, now, hasTool } = delivery;
    // This call swallows its own errors, so the check after it is what turns services that didn't
    // open into a failed message.
    await this.initializeAttachmentServices();
    if (!this.#services) throw new Error("External runtime attachment services are unavailable");
    const { attachmentRefs = [], vaultId, threadId, userId: actorId, scopeAuthority } = request;
    if (!scopeAuthority) throw new Error("External runtime attachment scope authority is unavailable");
    // Loaded only here, when a message really has attachments to resolve.
    const { resolveTurnAttachments } = await import(
      "../../agent/attachments/resolution/resolve-turn-attachments.ts"
    );
    return resolveTurnAttachments({
      attachmentRefs,
      vaultId,
      threadId,
      actorId,
      scopeAuthority,
      now,
      hasTool,
      ...this.#services,
      ...describeRecipient(delivery),
      destination: "external_runtime",
      projectId: findProjectId(request),
      effectiveScopeParams: request.effectiveScopeParams,
      modelFileCapabilities: instance.fileCapabilities ?? defaultFileCapabilities(),
      allowedOps: ["resolve", "process", "materialize", "read", "egress", "revoke", "cleanup"],
    });
  }
}

/** Who gets the attachments, and by which consent. */
function describeRecipient({ instance, request, consentId }: ExternalDelivery) {
  // An instance without a model is recorded under its provider kind, for example "codex" as both
  // backend and model.
  const { providerKind, id: externalRuntimeInstanceId, model: modelId = providerKind } = instance;
  const { consentVersion } = request;
  return {
    runtimeBackend: providerKind,
    providerKind,
    externalRuntimeInstanceId,
    modelId,
    consentVersion,
    consentId,
  };
}

/**
 * Gives the id as text, and null where the scope has no project, so checks and receipts share one
 * form.
 */
function findProjectId({ effectiveScopeParams }: ExternalTurnRequest): string | null {
  return effectiveScopeParams?.projectId?.toString() ?? null;
}

/**
 * Sums up the resolution for the request. The counts come from the inventory item where there is
 * one. Without it nothing counts as selected, and the omitted ones depend on delivery: 3
 * references without a workspace or grants give 3 omitted, with both they give 0.
 */
function describeContext(
  { contextMessages, sourceInventoryItem, workspace, grants }: TurnAttachmentResolution,
  referenceCount: number,
): NonNullable<ExternalTurnRequest["attachmentContext"]> {
  const isDelivered = workspace !== undefined && grants.length > 0;
  return {
    contextText: contextMessages.map(({ content }) => content).join("\n\n"),
    workspaceId: workspace?.workspaceId ?? "none",
    selectedCount: sourceInventoryItem?.selectedCount ?? 0,
    omittedCount: sourceInventoryItem?.omittedCount ?? (isDelivered ? 0 : referenceCount),
    sourceInventoryItem,
  };
}
