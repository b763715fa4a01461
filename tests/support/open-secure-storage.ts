import type { Page } from "puppeteer-core";
import { SettingsLegacyIpcChannel } from "../../shared/channels/settings-legacy.ts";
import { ask } from "./ask.ts";

/** Where there is no keyring, the user agrees to do without. */
export function openSecureStorage(page: Page): Promise<unknown> {
  const request = { userInitiated: true, acceptPlaintextFallback: true };
  return ask(page, SettingsLegacyIpcChannel.PREPARE_SECURE_STORAGE, request);
}
