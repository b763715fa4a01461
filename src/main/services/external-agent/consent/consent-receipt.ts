import { createHash } from "node:crypto";
import { z } from "zod";

const ConsentRequestSchema = z.object({
  userId: z.string(),
  vaultId: z.string(),
  threadId: z.string(),
  /** Who gets what the vault holds. */
  providerKind: z.string(),
  externalRuntimeInstanceId: z.string(),
  /** Of the words that the user has agreed to. */
  consentVersion: z.string(),
  consentKind: z.enum(["data_egress", "local_runtime_trust"]).optional(),
  scope: z.enum(["thread", "vault_provider"]).optional(),
});

export const ConsentReceiptSchema = ConsentRequestSchema.extend({
  grantedAt: z.int(),
  revokedAt: z.int().optional(),
});

/** What a user is asked to agree to. */
export type ConsentRequest = Readonly<z.infer<typeof ConsentRequestSchema>>;
export type ConsentReceipt = Readonly<z.infer<typeof ConsentReceiptSchema>>;

/** The request alone, with what it leaves out filled in. */
export function completeConsentRequest(request: ConsentRequest): Required<ConsentRequest> {
  const { userId, vaultId, threadId, providerKind, externalRuntimeInstanceId, consentVersion } = request;
  const { consentKind = "data_egress", scope = "vault_provider" } = request;
  return {
    userId,
    vaultId,
    threadId,
    providerKind,
    externalRuntimeInstanceId,
    consentVersion,
    consentKind,
    scope,
  };
}

/** Names a consent wherever it is referred to. */
export function computeConsentId(request: ConsentRequest): string {
  return createHash("sha256")
    .update(JSON.stringify(completeConsentRequest(request)))
    .digest("hex");
}
