import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";
import {
  findAugmentationDescriptor,
  toDescriptorId,
} from "../../services/augmentation/texts/augment-actions.ts";
import { listRunningExports } from "../../services/export/runs/running-exports.ts";

export interface UnfinishedWork {
  readonly kind:
    | "import"
    | "export"
    | "rebuild"
    | "return"
    | "packing"
    | "answer"
    | "summary"
    | "translation";
  /** Of the source, vault or package that it concerns, or of the program that answers. */
  readonly name: string | undefined | Promise<string | undefined>;
}

/** What would have to begin again if the application ended now. Whatever else is at work goes on after the next start. */
export function listUnfinishedWork(): readonly UnfinishedWork[] {
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const findVaultName = async (vaultId: string) => (await vaults?.getVaultService().getVault(vaultId))?.name;
  const packages = findService(ServiceTokens.ContextPackageSubsystem)?.getService();
  const texts = findService(ServiceTokens.ActionWorkRuntime)?.listQueuedActions().map(nameText) ?? [];
  return [
    ...name("import", findService(ServiceTokens.ImportV2Subsystem)?.listUnfinishedNames()),
    ...name("export", listRunningExports()),
    ...name("rebuild", vaults?.listRebuiltVaults().map(findVaultName)),
    ...name("return", findService(ServiceTokens.DatastoreSubsystem)?.listUnfinishedRewinds()),
    ...name("packing", packages?.listUnfinishedTitles()),
    ...name("answer", findService(ServiceTokens.ExternalAgentRuntimeSubsystem)?.listAnsweringPrograms()),
    ...texts.map((kind) => ({ kind, name: undefined })),
  ];
}

const nameText = (actionId: string): UnfinishedWork["kind"] =>
  findAugmentationDescriptor(toDescriptorId(actionId))?.task === "translate" ? "translation" : "summary";

function name(
  kind: UnfinishedWork["kind"],
  names: readonly UnfinishedWork["name"][] = [],
): readonly UnfinishedWork[] {
  return names.map((each) => ({ kind, name: each }));
}
