import { CONSENT_VERSIONS } from "../../../../shared/external-agent/consent-versions.ts";
import type { ExternalConsentRequest } from "../../../../shared/external-agent/external-agent-requests.ts";
import type { ProviderInstance } from "../../../../shared/external-agent/provider-instance.ts";
import { Store } from "../bridge/store.ts";
import { queryClient } from "../queries/query-client.ts";
import { type ConsentKind, consentsQuery, isAgreed, type Place, recordConsent } from "./consents.ts";
import { statusQuery } from "./use-outside-assistants.ts";

/** For how many conversations somebody agrees. */
type Reach = "thread" | "vault_provider";

interface AgreementRequest {
  readonly instance: ProviderInstance;
  readonly kinds: readonly ConsentKind[];
  readonly answer: (reach: Reach | null) => void;
}

/** What the user has just agreed to. It is written down once its conversation is there. */
export interface Agreement {
  readonly kinds: readonly ConsentKind[];
  readonly reach: Reach;
}

/** Waits for the user's word about what an assistant outside gets. */
export const agreementRequest = new Store<AgreementRequest | null>(null);

/** Asks for what the user hasn't agreed to yet. Nothing when they don't want it. */
export async function seekAgreement(
  instance: ProviderInstance,
  place: Place,
): Promise<Agreement | undefined> {
  const kinds = await listMissing(instance, place);
  if (kinds.length === 0) return { kinds, reach: "thread" };
  const reach = await new Promise<Reach | null>((answer) =>
    agreementRequest.set({ instance, kinds, answer }),
  );
  agreementRequest.set(null);
  return reach ? { kinds, reach } : undefined;
}

export async function recordAgreement(
  { kinds, reach: scope }: Agreement,
  place: Pick<ExternalConsentRequest, "externalRuntimeInstanceId" | "vaultId" | "threadId">,
): Promise<void> {
  for (const consentKind of kinds) {
    await recordConsent({ ...place, consentKind, consentVersion: CONSENT_VERSIONS[consentKind], scope });
  }
}

async function listMissing({ id }: ProviderInstance, place: Place): Promise<readonly ConsentKind[]> {
  const [receipts, { launchEligibility }] = await Promise.all([
    queryClient.fetchQuery(consentsQuery),
    queryClient.fetchQuery(statusQuery(id)),
  ]);
  const kinds: ConsentKind[] = ["data_egress"];
  if (launchEligibility?.state === "requires_first_run_consent") kinds.push("local_runtime_trust");
  return kinds.filter((kind) => !isAgreed(receipts, kind, id, place));
}
