/*
 * Writes a setting into the cached account first and then sends it to be stored. A failure is told
 * to the user and not thrown.
 */
import { SettingsLegacyIpcChannel } from "../../../../shared/channels/settings-legacy.ts";
import { askOlder } from "../bridge/ask-older.ts";
import { notify } from "../notifications/notify.ts";
import { explainBriefly } from "../problems/explain-problem.ts";
import type { Account } from "../queries/account.ts";
import { queryClient } from "../queries/query-client.ts";
import { QueryFamily } from "../queries/query-family.ts";

/** Changes a global setting at once, and back if it can't be saved. */
export async function saveSetting(key: string, value: unknown): Promise<void> {
  // Read before the new value is shown, or there would be nothing to go back to.
  const earlier = queryClient.getQueryData<Account>([QueryFamily.ACCOUNT])?.settings[key];
  show(key, value);
  try {
    await askOlder(SettingsLegacyIpcChannel.SAVE_SETTINGS, { key, value });
  } catch (error) {
    show(key, earlier);
    notify("error", `The setting could not be saved. ${explainBriefly(error)}`);
  }
}

function show(key: string, value: unknown): void {
  // Without a cached account the updater returns undefined, and the cache stays as it is.
  queryClient.setQueryData<Account>(
    [QueryFamily.ACCOUNT],
    (account) => account && { ...account, settings: { ...account.settings, [key]: value } },
  );
}
