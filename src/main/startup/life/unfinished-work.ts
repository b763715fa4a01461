import { findService } from "../../core/container/find-service.ts";
import { ServiceTokens } from "../../core/container/service-tokens.ts";

export interface UnfinishedWork {
  readonly kind: "import" | "export" | "rebuild";
  /** Of the source or vault that it concerns. */
  readonly name: string | undefined | Promise<string | undefined>;
}

/** What would have to begin again if the application ended now. Whatever else is at work goes on after the next start. */
export function listUnfinishedWork(): readonly UnfinishedWork[] {
  const imports = findService(ServiceTokens.ImportV2Subsystem)?.listUnfinishedNames() ?? [];
  const exports = [
    ...(findService(ServiceTokens.ExportV2Subsystem)?.listRunningExports() ?? []),
    ...(findService(ServiceTokens.CollectionSubsystem)?.listRunningExports() ?? []),
  ];
  const vaults = findService(ServiceTokens.VaultSubsystem);
  const findVaultName = async (vaultId: string) => (await vaults?.getVaultService().getVault(vaultId))?.name;
  return [
    ...imports.map((name) => ({ kind: "import", name }) as const),
    ...exports.map((name) => ({ kind: "export", name }) as const),
    ...(vaults?.listRebuiltVaults() ?? []).map(
      (id) => ({ kind: "rebuild", name: findVaultName(id) }) as const,
    ),
  ];
}
