/*
 * Admits a chat message to an external program, or throws at the first condition that isn't met.
 * The message is first completed with the user, the checked thread and the resolved scope, because
 * consent is looked up for that user, vault, thread and instance together. Attachments, data
 * egress and the launch policy are then checked in turn, and the caller receives the completed
 * request with the id of the egress consent.
 */
import { CONSENT_VERSIONS } from "../../../../../shared/external-agent/consent-versions.ts";
import type { ExternalTurnStartRequest } from "../../../../../shared/external-agent/external-agent-requests.ts";
import type { ProviderInstance } from "../../../../../shared/external-agent/provider-instance.ts";
import { refuseChatInClosedVault } from "../../agent/chat-entry/ensure-vault-context.ts";
import type { ScopeParams } from "../../agent/memory/scope/scope-params.ts";
import { validateThreadVaultAuthority } from "../../agent/runs/validate-thread-vault-authority.ts";
import { type ConsentRequest, computeConsentId } from "../consent/consent-receipt.ts";
import { resolveActiveUserId } from "../consent/resolve-active-user-id.ts";
import type { ExternalTurnRequest } from "../runtime/external-turn-request.ts";
import {
  ExternalAgentScopeAuthority,
  type ResolvedExternalScope,
} from "../scope/external-agent-scope-authority.ts";
import type { ExternalTurnsParts } from "./external-turns-parts.ts";

export interface AdmittedTurn {
  readonly instance: ProviderInstance;
  readonly request: ExternalTurnRequest;
  /** Names what the user has agreed to. */
  readonly consentId: string;
}

type AdmissionParts = Pick<
  ExternalTurnsParts,
  "instances" | "consents" | "probes" | "contextService" | "getAgent"
>;

/** Decides whether a program may answer a message, and what it may read for that. */
export class TurnAdmission {
  readonly #parts: AdmissionParts;

  constructor(parts: AdmissionParts) {
    this.#parts = parts;
  }

  /** Throws where the program may not answer. */
  async admit(message: ExternalTurnStartRequest): Promise<AdmittedTurn> {
    const { instances, consents, probes } = this.#parts;
    const instance = instances.require(message.instanceId);
    // Comes before any thread or scope is opened for the message.
    refuseChatInClosedVault(message);
    if (!instance.enabled) throw new Error("External runtime instance is disabled");
    // Has to precede the consent checks, which need the resolved user id. The scope is therefore
    // already resolved when consent turns out to be missing.
    const request = await this.#prepareRunRequest(message);
    checkAttachmentConsent(request);
    const egress = describeEgress(request, instance);
    if (!consents.hasActive(egress)) throw new Error("External agent data-egress consent is required");
    // Missing runtime trust doesn't throw here: it is handed over as false, and the probe decides
    // together with the instance. The lookup differs from the egress one only in kind and version.
    await probes.assertLaunchPolicyAllowed(
      instance,
      consents.hasActive({
        ...egress,
        consentKind: "local_runtime_trust",
        consentVersion: CONSENT_VERSIONS.local_runtime_trust,
      }),
    );
    return { instance, request, consentId: computeConsentId(egress) };
  }

  async #prepareRunRequest(message: ExternalTurnStartRequest): Promise<ExternalTurnRequest> {
    const userId = await resolveActiveUserId(this.#parts.contextService, message);
    // A thread that is missing or belongs to another vault stops the message before its scope is
    // resolved.
    await this.#checkThread(message);
    const scope = await this.#resolveScope(message);
    const { scopeLockHash, scopeParams, datastoreIds, datastoreScope, scopeAuthority } = scope;
    // The message is spread first so that the resolved values replace the scope it asked for. In
    // the other order, the requested scope would win.
    return {
      ...message,
      userId,
      scopeLockHash,
      scopeParams,
      effectiveScopeParams: scopeParams,
      datastoreIds,
      datastoreScope,
      scopeAuthority,
    };
  }

  /** What was said about one vault doesn't go on with the content of another. */
  async #checkThread({ threadId, vaultId }: ExternalTurnStartRequest): Promise<void> {
    const thread = await (await this.#parts.getAgent().engine.openThreads()).get(threadId);
    if (!thread) throw new Error(`Thread ${threadId} not found`);
    validateThreadVaultAuthority(thread, { activeVaultId: vaultId });
  }

  async #resolveScope(message: ExternalTurnStartRequest): Promise<ResolvedExternalScope> {
    const { vaultId, threadId, scopeParams, datastoreIds, scopeLockHash } = message;
    const { engine } = await this.#parts.getAgent().engine.open();
    // The arrow functions keep the engine as the receiver of its methods, which bare method
    // references would lose.
    const authority = new ExternalAgentScopeAuthority({
      getThreadMetadata: (id) => engine.getThreadMetadata(id),
      updateThreadMetadata: (id, patch) => engine.updateThreadMetadata(id, patch),
      requireThreadAgentBinding: (id) => engine.requireThreadAgentBinding(id),
      resolveAgentProjectId: (agentId, ofVault) => engine.resolveAgentProjectId(agentId, ofVault),
    });
    // What the message says about scope goes in only as input; the run uses what comes back, the
    // lock hash included.
    return authority.resolve({
      vaultId,
      threadId,
      legacyDatastoreIds: datastoreIds,
      providedScopeLockHash: scopeLockHash,
      requestedScopeParams: scopeParams as ScopeParams | undefined,
    });
  }
}

/**
 * The version comes from the message, so a consent is looked up under the version the sender
 * named, while kind and scope are fixed.
 */
function describeEgress(request: ExternalTurnRequest, instance: ProviderInstance): ConsentRequest {
  const { userId, vaultId, threadId, consentVersion } = request;
  return {
    userId,
    vaultId,
    threadId,
    providerKind: instance.providerKind,
    externalRuntimeInstanceId: instance.id,
    consentVersion,
    consentKind: "data_egress",
    scope: "thread",
  };
}

/** Only the newest words tell what becomes of files. */
function checkAttachmentConsent({ attachmentRefs, consentVersion }: ExternalTurnRequest): void {
  // Without attachments, or with an empty list, a different version passes here and is left to the
  // consent lookup. With at least one, it must equal the current egress version.
  if (!attachmentRefs?.length || consentVersion === CONSENT_VERSIONS.data_egress) return;
  throw new Error(`External agent consent version ${consentVersion} does not cover attachments`);
}
