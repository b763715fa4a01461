import { OTelLoggerFactory } from "../../../core/logging/otel-logger-factory.ts";
import type { SettingsStorage } from "../../../database/storage/settings-storage.ts";
import { messageOf } from "../../../libs/message-of.ts";

/** Only the flow that checks the chosen file writes it. */
const PREFERENCE = "local-embedding-model-path";

const logger = OTelLoggerFactory.getLogger("kestrune.features.embedding-model");

/** The GGUF file of the user's embedding model. Never fails. */
export async function resolveLocalEmbeddingModelPath(
  settingsStorage?: Pick<SettingsStorage, "getUserSettings">,
  userId?: string | null,
): Promise<string | undefined> {
  try {
    const settings = userId ? await settingsStorage?.getUserSettings(userId) : undefined;
    const path = settings?.preferences[PREFERENCE];
    if (typeof path === "string" && path.trim()) return path.trim();
  } catch (error) {
    logger.warn("Failed to read local-embedding-model-path preference", { error: messageOf(error) });
  }
  return process.env.LOCAL_LLAMA_MODEL_PATH?.trim() || undefined;
}
