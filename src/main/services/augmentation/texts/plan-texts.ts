import type { TextPlan, TextPlanRequest } from "../../../../../shared/augmentation/entry-texts.ts";
import { loadBlocksBySourceUids } from "../../data-grid/queries/blocks-by-source-uids.ts";
import { resolveLocalUtilitySettings } from "../../local-models/utility/resolve-local-utility-settings.ts";
import { findAugmentationDescriptor } from "./augment-actions.ts";
import { estimateRunCost } from "./egress/build-egress-approval-payload.ts";
import type { TextEngines } from "./engines/text-engines.ts";
import type { TextServices } from "./text-services.ts";

interface PlanParts {
  readonly services: TextServices;
  readonly engines: TextEngines;
  readonly countChars: (blockIds: readonly number[]) => Promise<number>;
}

/** Tells what would be read, by whom and at which price. */
export async function planTexts(
  { actionId, sourceUids }: TextPlanRequest,
  { services, engines, countChars }: PlanParts,
): Promise<TextPlan> {
  const vaultId = services.getActiveVaultId();
  const descriptor = findAugmentationDescriptor(actionId);
  if (!vaultId || !descriptor) throw new Error("No vault is open, or nothing can do that");
  const connect = await services.openVault(vaultId);
  const blockIds = loadBlocksBySourceUids(connect(), sourceUids).map(({ _id }) => _id);
  const chars = await countChars(blockIds);
  const engine = await engines.decide(actionId);
  if (engine.kind === "local") {
    const { ok: isReady } = await resolveLocalUtilitySettings(services, services.getUserId() ?? "");
    return { blockIds, chars, writer: { kind: "local", isReady } };
  }
  const { providerKind, providerModelId: modelId } = engine;
  const isAllowed = await engines.isAllowed(engine, { actionId, vaultId });
  const costUsd = estimateRunCost(descriptor, engine, chars);
  return { blockIds, chars, writer: { kind: "remote", providerKind, modelId, costUsd, isAllowed } };
}
