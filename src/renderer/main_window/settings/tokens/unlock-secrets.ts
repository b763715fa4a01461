import { SettingsLegacyIpcChannel } from "../../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../../bridge/ask-older.ts";
import { Store } from "../../bridge/store.ts";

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
  return (await askOlder(channel, { userInitiated: true, ...consent })).state === "ready";
}
