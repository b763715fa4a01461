import {
  type SecureStorageStatus,
  SettingsLegacyIpcChannel,
} from "../../../../../shared/channels/settings-legacy.ts";
import { ask } from "../../bridge/ask.ts";
import { RequestError } from "../../bridge/request-error.ts";
import { Store } from "../../bridge/store.ts";

interface StorageAnswer {
  readonly status: "success" | "error" | "plaintext-fallback-required";
  readonly message: string;
  readonly data: SecureStorageStatus | null;
}

/** Waits for the user's word about secrets without protection. */
export const consentRequest = new Store<{ readonly answer: (agrees: boolean) => void } | null>(null);

/**
 * Makes secrets readable and storable, for what the user has just asked for: the system may want a password. False
 * when this computer can't protect them and the user doesn't want them unprotected.
 */
export async function unlockSecrets(): Promise<boolean> {
  if (await prepareStorage({ acceptPlaintextFallback: false })) return true;
  const agrees = await new Promise<boolean>((answer) => consentRequest.set({ answer }));
  consentRequest.set(null);
  return agrees;
}

/** For work that can't do without them. */
export async function requireSecrets(): Promise<void> {
  if (!(await unlockSecrets())) throw new Error("The token for it may not be read.");
}

export async function prepareStorage(consent: { acceptPlaintextFallback: boolean }): Promise<boolean> {
  const channel = SettingsLegacyIpcChannel.PREPARE_SECURE_STORAGE;
  const { status, message, data } = await ask<StorageAnswer>(channel, { userInitiated: true, ...consent });
  if (status === "error") throw new RequestError(channel, data?.state === "failed" ? data.error : message);
  return status === "success";
}
