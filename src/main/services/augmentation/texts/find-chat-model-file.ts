import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { inspectUtilityModelFile } from "../../local-models/utility/inspect-utility-model-file.ts";

/** The file of the model inside the application that answers in conversations, if it can write summaries and translations. */
export async function findChatModelFile(
  getSettingsStorage: () => Pick<SettingsStorage, "getUserSettings"> | undefined,
  userId: string,
): Promise<string | undefined> {
  const settings = await getSettingsStorage()?.getUserSettings(userId);
  const path = settings?.preferences["local-gemma-model-path"];
  if (!settings?.featureFlags["local-gemma-enabled"] || typeof path !== "string") return undefined;
  return (await inspectUtilityModelFile(path)).ok ? path : undefined;
}
