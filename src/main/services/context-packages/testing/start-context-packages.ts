import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { ContextPackageEvents } from "../../../../../shared/channels/context-packages.ts";
import { VaultEventType } from "../../../../../shared/channels/vault.ts";
import { addRow } from "../../../database/vault/testing/temp-vault.ts";
import { noteFolderMarked } from "../../../filesystem/vaults/folder-traces.ts";
import { VAULT_MANIFEST_FILENAME } from "../../../filesystem/vaults/vault-manifest-filename.ts";
import { tempFolder } from "../../../libs/testing/temp-folder.ts";
import { ActionRegistry } from "../../action-registry/action-registry.ts";
import { type Caller, USER, VAULT } from "../../block-navigation/testing/start-vault-actions.ts";
import { openTestVault } from "../../testing/open-test-vault.ts";
import { startSubsystem } from "../../testing/start-subsystem.ts";
import { ContextPackageSubsystem } from "../context-package-subsystem.ts";

interface Outcome {
  readonly jobId: string;
  readonly packageId: string;
  readonly status: string;
}

/** Starts the packages of a user with one vault, which has a datastore of notes. */
export async function startContextPackages() {
  const { contextService, dbInfra, user, vault } = await openTestVault(VAULT);
  const actions = new ActionRegistry();
  const dataPath = join(tempFolder(), "Vault");
  mkdirSync(dataPath);
  writeFileSync(join(dataPath, VAULT_MANIFEST_FILENAME), JSON.stringify({ vaultId: VAULT }));
  noteFolderMarked(vault);
  user.updatePath("environment", "vaults", [{ ...user.vaults[0]!, path: dataPath }]);
  const parts = { dbInfra, contextService };
  const { eventBus, subsystem } = await startSubsystem((bus) => new ContextPackageSubsystem(bus, parts), {
    ActionRegistry: actions,
  });

  const datasource = addRow(vault, "datasource", { name: "files" });
  const addDatastore = (values: object = {}) => addRow(vault, "datastore", { datasource, ...values });
  const notes = addDatastore({ name: "Notes" });

  /** Answers the action's output, or the message of its failure. */
  // biome-ignore lint/suspicious/noExplicitAny: each action has an output of its own.
  async function ask(verb: string, request: object, { ctx, surface }: Caller = USER): Promise<any> {
    const input = { vaultId: VAULT, ...request };
    const result = await actions.invoke(`context.package.${verb}`, input, ctx, { surface });
    return result.success ? result.data : result.error.message;
  }

  return {
    addDatastore,
    ask,
    eventBus,
    notes,
    subsystem,
    vault,
    dataPath,
    packagesFolder: join(dataPath, ".kestrune/context-packages"),
    addBlock: (content: string, values: object = {}) =>
      addRow(vault, "block", { content, source_uid: content.slice(0, 20), datastore: notes, ...values }),
    selectVault: () => subsystem.publish(VaultEventType.VAULT_SELECTED, { vault: { id: VAULT } }),
    /** Answers how the job ended. */
    async generate(request: object): Promise<Outcome> {
      const { promise, resolve } = Promise.withResolvers<Outcome>();
      eventBus.subscribe(ContextPackageEvents.JOB_FINALIZED, ({ data }) => resolve(data as Outcome));
      await ask("generate", request);
      return await promise;
    },
  };
}
