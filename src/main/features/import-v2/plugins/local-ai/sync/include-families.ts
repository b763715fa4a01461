import { isRecord } from "../../../../../../../shared/values.ts";
import { isLocalAiFamily, type LocalAiFamily } from "../local-ai-families.ts";

/** The families that an import names; nothing when it wants all of them. */
export function readLocalAiIncludeFamilies(pluginConfig: unknown): LocalAiFamily[] | undefined {
  const { includeFamilies } = isRecord(pluginConfig) ? pluginConfig : {};
  return Array.isArray(includeFamilies) ? includeFamilies.filter(isLocalAiFamily) : undefined;
}
