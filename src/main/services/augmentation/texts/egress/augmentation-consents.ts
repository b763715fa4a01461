import { join } from "node:path";
import { z } from "zod";
import type { EgressConsents } from "../../../../../../shared/augmentation/entry-texts.ts";
import type { NamedLogger } from "../../../../core/logging/named-logger.ts";
import { toVaultId } from "../../../../database/vault-names.ts";
import { messageOf } from "../../../../libs/message-of.ts";
import type { ConsentRequest } from "../../../external-agent/consent/consent-receipt.ts";
import { ConsentReceiptFilePersistence } from "../../../external-agent/consent/consent-receipt-file-persistence.ts";
import { ExternalRuntimeConsentStore } from "../../../external-agent/consent/external-runtime-consent-store.ts";

/** Who gets the text of blocks, and for what. */
export interface EgressDestination {
  readonly userId: string;
  readonly vaultId: string;
  readonly actionId: string;
  readonly providerKind: string;
  readonly modelId: string;
}

// To be raised when users are asked to agree to something else: what they agreed to before no longer holds then.
const CONSENT_VERSION = "1";

/** The action and the model, as the receipts name them together. */
const InstanceSchema = z.tuple([z.string(), z.string()]);

/** What the user has agreed to send to services on the internet. Where that can't be told, it is nothing. */
export class AugmentationConsents {
  readonly #getFolder: () => string;
  readonly #logger: Pick<NamedLogger, "warn">;
  #store: Promise<ExternalRuntimeConsentStore> | undefined;

  constructor(getFolder: () => string, logger: Pick<NamedLogger, "warn">) {
    this.#getFolder = getFolder;
    this.#logger = logger;
  }

  async hasConsent(destination: EgressDestination): Promise<boolean> {
    return (await this.#open()).hasActive(toConsentRequest(destination));
  }

  async record(destination: EgressDestination): Promise<void> {
    await (await this.#open()).recordAndPersist(toConsentRequest(destination));
  }

  async revoke(destination: EgressDestination): Promise<void> {
    await (await this.#open()).revokeAndPersist(toConsentRequest(destination));
  }

  /** For whoever has deleted the file: nothing that was in it holds any more. */
  readAnew(): void {
    this.#store = undefined;
  }

  /** What holds now, the latest last. */
  async list(userId: string, vaultId: string): Promise<EgressConsents["consents"]> {
    const receipts = (await this.#open()).list();
    return receipts.flatMap(({ externalRuntimeInstanceId, providerKind, grantedAt, ...receipt }) => {
      const isOfUser = receipt.userId === userId && receipt.vaultId === toVaultId(vaultId);
      const isActive = receipt.revokedAt === undefined && receipt.consentVersion === CONSENT_VERSION;
      if (!isOfUser || !isActive) return [];
      const [actionId, modelId] = InstanceSchema.parse(JSON.parse(externalRuntimeInstanceId));
      return { actionId, modelId, providerKind, grantedAt };
    });
  }

  #open(): Promise<ExternalRuntimeConsentStore> {
    this.#store ??= this.#load().catch((error) => {
      this.#store = undefined;
      this.#logger.warn("Augmentation egress consent store unavailable", { error: messageOf(error) });
      throw new Error("Augmentation egress consent store is unavailable", { cause: error });
    });
    return this.#store;
  }

  async #load(): Promise<ExternalRuntimeConsentStore> {
    const path = join(this.#getFolder(), "augmentation", "egress-consent.json");
    const store = new ExternalRuntimeConsentStore(new ConsentReceiptFilePersistence(path));
    await store.initialize();
    return store;
  }
}

function toConsentRequest({
  userId,
  vaultId,
  actionId,
  providerKind,
  modelId,
}: EgressDestination): ConsentRequest {
  return {
    userId,
    vaultId: toVaultId(vaultId),
    threadId: "augmentation",
    providerKind,
    externalRuntimeInstanceId: JSON.stringify([actionId, modelId]),
    consentVersion: CONSENT_VERSION,
    consentKind: "data_egress",
    scope: "vault_provider",
  };
}
