/*
 * Fetches the receipts of what the user has agreed to, decides whether one of them covers a given
 * place, and sends new agreements and withdrawals to the main part. Recording and revoking leave
 * the cached list as it is, so whoever shows it has to have it fetched again.
 */
import { queryOptions } from "@tanstack/react-query";
import { ExternalAgentIpcChannel } from "../../../../shared/channels/external-agent.ts";
import { CONSENT_VERSIONS } from "../../../../shared/external-agent/consent-versions.ts";
import type { ExternalConsentRequest } from "../../../../shared/external-agent/external-agent-requests.ts";
import type { ProviderKind } from "../../../../shared/external-agent/provider-instance.ts";
import type { ConsentReceipt } from "../../../main/services/external-agent/consent/consent-receipt.ts";
import { ask } from "../bridge/ask.ts";

export type ConsentKind = keyof typeof CONSENT_VERSIONS;

/** Where an assistant outside is to answer. */
export interface Place {
  readonly userId: string;
  readonly vaultId: string;
  /** None while the conversation hasn't begun. */
  readonly threadId?: string | undefined;
}

export const consentsQuery = queryOptions({
  queryKey: ["outside-assistants", "consents"],
  queryFn: () => ask(ExternalAgentIpcChannel.LIST_CONSENTS),
  // They change while nobody looks at them.
  staleTime: 0,
});

/**
 * A receipt without a kind counts as one for "data_egress", and isGiven then holds it to the
 * version of that kind.
 */
export const kindOf = ({ consentKind = "data_egress" }: Pick<ConsentReceipt, "consentKind">): ConsentKind =>
  consentKind;

/** Whether it still counts. What was said to other words than today's doesn't. */
export const isGiven = (receipt: ConsentReceipt): boolean =>
  receipt.revokedAt === undefined && receipt.consentVersion === CONSENT_VERSIONS[kindOf(receipt)];

/**
 * One receipt has to match in everything; parts of several don't add up. The vault counts for
 * every scope, so a yes in one vault says nothing about another. The conversation counts only for
 * the scope "thread": such a receipt for "t1" doesn't cover "t2". Without receipts, nothing is
 * agreed.
 */
export function isAgreed(
  receipts: readonly ConsentReceipt[],
  kind: ConsentKind,
  instanceId: string,
  { userId, vaultId, threadId }: Place,
): boolean {
  return receipts.some(
    (receipt) =>
      isGiven(receipt) &&
      kindOf(receipt) === kind &&
      receipt.externalRuntimeInstanceId === instanceId &&
      receipt.userId === userId &&
      receipt.vaultId === vaultId &&
      (receipt.scope !== "thread" || receipt.threadId === threadId),
  );
}

export const recordConsent = (request: ExternalConsentRequest) =>
  ask(ExternalAgentIpcChannel.RECORD_CONSENT, request);

/**
 * The receipt goes back as the request, without its two times. The provider kind is taken out only
 * to give it the narrower type; its value is sent unchanged.
 */
export function revokeConsent(receipt: ConsentReceipt): Promise<unknown> {
  const { grantedAt: _grantedAt, revokedAt: _revokedAt, providerKind, ...request } = receipt;
  return ask(ExternalAgentIpcChannel.REVOKE_CONSENT, {
    ...request,
    providerKind: providerKind as ProviderKind,
  });
}
