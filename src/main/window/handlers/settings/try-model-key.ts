/*
 * Asks a provider about one of its keys when the window requests it. The request names the
 * provider and may carry the key itself; without one, the stored key is read. Bad requests are
 * refused with an error status, whereas a key that cannot be had is a success whose verdict is
 * "unreadable". Nothing is caught here, so a failing store or provider call rejects the promise.
 */
import { z } from "zod";
import type { KeyVerdict } from "../../../../../shared/models/key-verdict.ts";
import {
  credentialScope,
  PROVIDER_CREDENTIALS,
} from "../../../services/agent/credentials/provider-credentials.ts";
import { parseStoredApiKey } from "../../../services/secrets/parse-stored-api-key.ts";
import type { SecretStore } from "../../../services/secrets/secret-store.ts";
import type { Refused, StatusAnswer } from "../older-channels.ts";
import { isUserInitiated, MAX_TOKEN_LENGTH, USER_ACTION_REQUIRED } from "./service-token-requests.ts";

const KeySchema = z.object({
  service: z.string(),
  /** The stored one when it is absent. */
  token: z.string().min(1).max(MAX_TOKEN_LENGTH).optional(),
});

/** Asks the provider of a model about a key. No request on the bus ever holds a key. */
export async function tryModelKey(
  payload: unknown,
  getSecretStore: () => Pick<SecretStore, "fetchSecret">,
): Promise<StatusAnswer<KeyVerdict>> {
  if (!isUserInitiated(payload)) return refuse(USER_ACTION_REQUIRED);
  // A failed parse leaves data undefined instead of throwing, so the one check below covers both a
  // bad shape and an unknown service.
  const { data: request } = KeySchema.safeParse(payload);
  const provider = PROVIDER_CREDENTIALS.find(
    ({ credentialProvider }) => credentialProvider === request?.service,
  );
  if (!request || !provider) return refuse("Invalid request");
  const readStored = async () =>
    parseStoredApiKey(await getSecretStore().fetchSecret(credentialScope(request.service)));
  // The schema rejects an empty token, so the store is read only when the token is absent.
  const key = request.token ?? (await readStored());
  if (!key) return answer("unreadable");
  const { tryProviderKey } = await import("../../../services/agent/providers/try-provider-key.ts");
  return answer(await tryProviderKey(provider.type, key.trim()));
}

function answer(verdict: KeyVerdict): StatusAnswer<KeyVerdict> {
  return { status: "success", message: "", data: verdict };
}

function refuse(message: string): Refused {
  return { status: "error", message, data: null };
}
