import type { TextPlan, TextPlanRequest } from "../../../../../shared/augmentation/entry-texts.ts";
import { resolveLocalUtilitySettings } from "../../local-models/utility/resolve-local-utility-settings.ts";
import { UTILITY_TASKS } from "../../local-models/utility/utility-tasks.ts";
import { findAugmentationDescriptor } from "./augment-actions.ts";
import { estimateRunCost } from "./egress/build-egress-approval-payload.ts";
import { LONGEST_SUMMARIZED_TOKENS } from "./engines/local-text-engine.ts";
import type { TextEngines } from "./engines/text-engines.ts";
import { findChatModelFile } from "./find-chat-model-file.ts";
import { leaveOutUnread, measureTexts, sumUpReading, type TextMeasure } from "./measure-texts.ts";
import type { TextServices } from "./text-services.ts";

/** Tells what would be read, by whom and at which price. */
export async function planTexts(
  { actionId, blockIds }: TextPlanRequest,
  services: TextServices,
  engines: TextEngines,
): Promise<TextPlan> {
  const vaultId = services.getActiveVaultId();
  const descriptor = findAugmentationDescriptor(actionId);
  if (!vaultId || !descriptor) throw new Error("No vault is open, or nothing can do that");
  const connect = await services.openVault(vaultId);
  const measures = await measureTexts(connect, blockIds);
  const texts = [...leaveOutUnread(descriptor, measures).values()];
  const { chars, tokens } = sumUpReading(descriptor, texts);
  const titles = blockIds.map((id) => measures.get(id)?.title ?? "");
  const engine = await engines.decide(actionId);
  const isTooLong = ({ length, tokens: all }: TextMeasure) =>
    length > UTILITY_TASKS.summarize.maxInputChars ||
    (engine.kind === "local" && all > LONGEST_SUMMARIZED_TOKENS);
  const isShortened = descriptor.task === "summarize" && texts.some(isTooLong);
  const leftOutCount = measures.size - texts.length;
  const amount = { blockIds, titles, leftOutCount, chars, isShortened };
  if (engine.kind === "local") {
    const userId = services.getUserId() ?? "";
    const settings = await resolveLocalUtilitySettings(services, userId);
    const isReady = settings.ok;
    const isMissing = !isReady && settings.error.code !== "settings-unavailable";
    const chatModelPath = isMissing
      ? await findChatModelFile(services.getSettingsStorage, userId)
      : undefined;
    return { ...amount, writer: { kind: "local", isReady, ...(chatModelPath && { chatModelPath }) } };
  }
  const { providerKind, providerModelId: modelId } = engine;
  const isAllowed = await engines.isAllowed(engine, { actionId, vaultId });
  const costUsd = estimateRunCost(descriptor, engine, tokens);
  return { ...amount, writer: { kind: "remote", providerKind, modelId, costUsd, isAllowed } };
}
